/*
 * Puts empty programs into two folders and checks which one `findBrowser` picks from a made-up
 * environment.
 */
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { browserVariable, findBrowser } from './findBrowser.ts'

test('a named browser comes first, then the best that can run', async () => {
  const folder = await makeTestFolder()
  const [first, second] = [join(folder, 'a'), join(folder, 'b')]
  for (const program of [join(first, 'google-chrome'), join(second, 'chromium')]) {
    await mkdir(join(program, '..'))
    await writeFile(program, '', { mode: 0o755 })
  }
  const environment = { PATH: [first, second].join(delimiter) }
  // The order of names outweighs the order of folders: `chromium` wins from the second folder.
  expect(findBrowser(environment, 'linux')).toBe(join(second, 'chromium'))
  // Without the right to run, the file is passed over.
  await chmod(join(second, 'chromium'), 0o644)
  expect(findBrowser(environment, 'linux')).toBe(join(first, 'google-chrome'))
  // This path is never created, so a named browser is taken unchecked.
  const named = { ...environment, [browserVariable]: '/opt/other' }
  expect(findBrowser(named, 'linux')).toBe('/opt/other')
})
