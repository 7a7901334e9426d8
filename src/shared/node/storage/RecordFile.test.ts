/*
 * Tests a validated record on disk through its reads, writes, updates and removals. Calls are
 * queued by path, so the first test can start them all at once and predict each answer. The others
 * stop a change at each of its checks in turn, and damage the file to see that it is kept or set
 * aside, never silently overwritten.
 */
import { readdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import * as z from 'zod'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { setFileReplacer } from './fileReplacer.ts'
import { RecordFile } from './RecordFile.ts'

const schema = z.object({ count: z.int(), note: z.string().default('') })
type Record = z.output<typeof schema>

let folder: string
let path: string
beforeEach(async () => {
  folder = join(await makeTestFolder(), 'records')
  path = join(folder, 'record.json')
})

const raise = (record: Record | undefined) => ({ count: (record?.count ?? 0) + 1 })

test('whoever changes the record starts from the latest one', async () => {
  // Two objects for one path share a queue, as two independent parts of the program would.
  const [one, other] = [new RecordFile(path, schema), new RecordFile(path, schema)]
  expect(await one.read()).toBeUndefined()
  const slowly = async (record: Record | undefined) => raise(await Promise.resolve(record))
  // All are queued in this order before any has finished. The counts go 1, 2, then nothing after
  // the removal, then 1 again; the written 7 becomes 8 and keeps its note.
  const results = await Promise.all([
    one.update(slowly),
    other.update(raise),
    one.remove(),
    other.update(slowly),
    one.write({ count: 7, note: 'seven' }),
    other.update((record) => ({ ...record!, count: 8 })),
    one.read(),
  ])
  const records = [
    { count: 1, note: '' },
    { count: 2, note: '' },
    undefined,
    { count: 1, note: '' },
  ]
  const last = { count: 8, note: 'seven' }
  expect(results).toEqual([...records, undefined, last, last])

  // A write puts a new file in the place of the old one, which would show as another inode number.
  const { ino } = await stat(path)
  await one.update((record) => ({ ...record!, count: 8 }))
  expect((await stat(path)).ino, 'nothing changed, so nothing is written').toBe(ino)
})

test('a change that is no longer wanted stops before its next step', async () => {
  const file = new RecordFile(path, schema)
  await file.write({ count: 1 })
  const steps: string[] = []
  // Records the moment of replacement, so that the order of checks and steps can be compared.
  setFileReplacer({
    async replace(temporary, target) {
      steps.push('replaced')
      await rename(temporary, target)
    },
  })
  onTestFinished(() => setFileReplacer({ replace: rename }))
  const change = (record: Record | undefined) => {
    steps.push('changed')
    return raise(record)
  }
  const check = () => {
    steps.push('checked')
  }
  await file.update(change, check)
  const allSteps = steps.splice(0)
  expect(allSteps[0]).toBe('checked')
  expect(allSteps.slice(-2)).toEqual(['checked', 'replaced'])

  const superseded = new Error('This run was superseded.')
  const checks = allSteps.filter((step) => step === 'checked').length
  // Each round lets one more check pass before one refuses. With none allowed, not even the change
  // is called; with more, the change is made but the file is never replaced.
  for (let allowed = 0; allowed < checks; allowed++) {
    let left = allowed
    const refuse = () => {
      if (left-- === 0) throw superseded
    }
    await expect(file.update(change, refuse)).rejects.toBe(superseded)
    expect(steps.splice(0)).toEqual(allowed === 0 ? [] : ['changed'])
  }
  await expect(file.remove(() => Promise.reject(superseded))).rejects.toBe(superseded)
  expect(await file.read()).toMatchObject({ count: 2 })
  // A refusal just before the replacement must not leave the temporary file behind.
  expect(await readdir(folder)).toEqual(['record.json'])
})

// The first text fails as JSON, the second against the schema; both count as damage.
test.each(['{"count":', '{"count":"many"}'])('a damaged file stays as it is: %s', async (text) => {
  const file = new RecordFile(path, schema)
  await file.write({ count: 1 })
  await writeFile(path, text)
  await expect(file.read()).rejects.toThrow()
  await expect(file.update(raise)).rejects.toThrow()
  expect(await readFile(path, 'utf8')).toBe(text)

  // With the damaged file moved away, the update starts from no record, so the count is 1.
  const replacing = new RecordFile(path, schema, { setAside: () => rename(path, `${path}.old`) })
  expect(await replacing.update(raise)).toMatchObject({ count: 1 })
  expect(await readFile(`${path}.old`, 'utf8')).toBe(text)
})
