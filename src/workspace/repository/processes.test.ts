/*
 * Lets three child processes append to one document of a shared folder at the same time, then
 * checks the file and the search of the parent, whose own view of the folder is older.
 */
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { runBundled } from '../../../test/support/runBundled.ts'

test('processes that change one document at once lose nothing, and see what the others did', async () => {
  const { memory, root, turns, read } = await openMemory()
  const note = await memory.create({ kind: 'note', title: 'Log', markdown: '', path: 'Log.md' })
  const names = ['first', 'second', 'third']
  // Each child reports that it is ready before any is told to begin, so that their changes
  // overlap.
  const children = await Promise.all(
    names.map(async (name) => {
      const args = [root, turns, note.documentId, name, '15']
      const child = await runBundled('test/programs/appendLines.ts', args)
      await once(child, 'message')
      return child
    }),
  )
  const conflicts = children.map(async (child) => {
    child.send('begin')
    const [count] = await once(child, 'message')
    return count as number
  })
  // Without a single conflict the processes never met, and the test would prove nothing.
  expect(Math.max(...(await Promise.all(conflicts)))).toBeGreaterThan(0)
  const lines = (await read('Log.md')).match(/^\w+ \d+$/gm)
  const expected = names.flatMap((name) =>
    Array.from({ length: 15 }, (_, line) => `${name} ${line}`),
  )
  expect(lines!.toSorted()).toEqual(expected.toSorted())

  // This process has not looked at the folder since. Its next change also takes in the others'.
  await memory.create({ kind: 'note', title: 'Another', markdown: '' })
  // The lines count from 0, so this is the last one of the third process.
  expect(await memory.search({ text: 'third 14' })).toMatchObject([{ id: note.documentId }])
})
