import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'

test('trash is deleted for good once its time is over, and not a moment before', async () => {
  const { memory, root } = await openMemory({ 'Old.md': 'Old', 'Young.md': 'Young' })
  const [old, young] = await Promise.all(
    ['Old.md', 'Young.md'].map(async (path) => {
      const { id, revision } = await memory.readByPath(path)
      return (await memory.trash(id, revision)).undoToken!
    }),
  )
  const setAge = async (token: string, age: number) => {
    const file = join(root, '.tav/trash', token, 'record.json')
    const record = JSON.parse(await readFile(file, 'utf8'))
    const trashedAt = new Date(Date.now() - age).toISOString()
    await writeFile(file, JSON.stringify({ ...record, trashedAt }))
  }
  const thirtyDays = 30 * 86_400_000
  await setAge(old!, thirtyDays)
  await setAge(young!, thirtyDays - 60_000)
  expect(await memory.verifyTrashRetention(30)).toBe(false)
  expect(await memory.purgeExpiredTrash(30)).toBe(1)
  expect(await memory.verifyTrashRetention(30)).toBe(true)
  await expect(memory.undo(old!)).rejects.toMatchObject({ code: 'not-found' })
  await memory.undo(young!)
  expect((await memory.readByPath('Young.md')).markdown).toBe('Young')
})
