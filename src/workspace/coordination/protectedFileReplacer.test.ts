/*
 * Checks by the target's path which replacements are handed to the packaged program and which are
 * plain renames.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { protectedFileReplacer } from './protectedFileReplacer.ts'

test('only protected files of a workspace go through the packaged program', async () => {
  const asked: string[] = []
  // Notes the target and moves nothing, so the paths under /work need not exist.
  const replacer = protectedFileReplacer({
    replace: async (_, target) => void asked.push(target),
  })
  const isProtected = ['identities.json', 'policy.json', 'setup/v2/state.json']
  for (const name of isProtected) await replacer.replace('/new', `/work/.tav/${name}`)
  expect(asked).toEqual(isProtected.map((name) => `/work/.tav/${name}`))

  const folder = await makeTestFolder()
  await writeFile(join(folder, 'new'), 'text')
  // The same file name outside a .tav folder is not protected, so this really renames the file and
  // the count stays at three.
  await replacer.replace(join(folder, 'new'), join(folder, 'policy.json'))
  expect(await readFile(join(folder, 'policy.json'), 'utf8')).toBe('text')
  expect(asked).toHaveLength(3)
})
