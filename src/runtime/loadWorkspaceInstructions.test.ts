/*
 * Checks which documents make up the instruction text, in which order, and which states of the
 * files make loading fail.
 */
import { rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../test/support/openMemory.ts'
import { loadWorkspaceInstructions } from './loadWorkspaceInstructions.ts'

test('the instructions hold each document under its name, and only those of the workspace', async () => {
  const { root, write } = await openMemory({ 'Instructions/custom.md': 'Call me Ada.' })
  // Takes only the names from lines such as '## profile.md', so a document's own headings don't
  // count unless they look the same.
  const headings = async () =>
    (await loadWorkspaceInstructions(root)).match(/^## \w+\.md$/gm)?.map((line) => line.slice(3))
  const required = ['protocol.md', 'identity.md', 'profile.md', 'preferences.md']
  expect(await headings()).toEqual([...required, 'custom.md'])

  const custom = join(root, 'vault/Instructions/custom.md')
  await rm(custom)
  expect(await headings()).toEqual(required)
  // A missing custom file is fine, but a link in its place is refused and not skipped.
  await symlink('/etc/hostname', custom)
  await expect(headings()).rejects.toMatchObject({ code: 'invalid-path' })
  await rm(custom)

  // Text over the limit fails the whole load, so an agent never starts with instructions cut
  // short.
  await write('Instructions/profile.md', 'x'.repeat(250_001))
  await expect(headings()).rejects.toThrow('Workspace instructions are too large to load.')
  await rm(join(root, 'vault/Instructions/profile.md'))
  await expect(headings()).rejects.toThrow("This workspace's profile.md is missing.")
})
