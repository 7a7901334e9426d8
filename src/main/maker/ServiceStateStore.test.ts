/*
 * Checks what ServiceStateStore holds in memory against what a second store reads from the same
 * file. The tests block writing by putting a file where the folder belongs, which shows how change
 * and settle differ.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ServiceState, ServiceStateStore } from './ServiceStateStore.ts'

let root: string
let path: string

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'service-state-'))
  path = join(root, 'service', 'state.json')
})

afterEach(() => rm(root, { recursive: true }))

/**
 * Returns a new object with the count one higher, so a lost change shows in the number.
 */
const drop = (state: ServiceState) => ({ ...state, dropped: { a: (state.dropped.a ?? 0) + 1 } })

test('keeps every change where only its owner reads it', async () => {
  const store = new ServiceStateStore(path)
  await Promise.all([store.change(drop), store.settle(drop), store.change(drop)])
  const state = await store.read()
  expect(state.dropped).toEqual({ a: 3 })
  expect(await new ServiceStateStore(path).read()).toEqual(state)

  const { ino } = await stat(path)
  // The same object comes back, and the store skips the write for a state it has already saved.
  await store.change((state) => state)
  expect((await stat(path)).ino, 'nothing changed, so nothing is written').toBe(ino)

  expect(await readdir(dirname(path))).toEqual(['state.json'])
  if (process.platform === 'win32') return
  // The mask selects the permissions of group and others, none of which may be set.
  expect((await stat(path)).mode & 0o077).toBe(0)
  expect((await stat(dirname(path))).mode & 0o077).toBe(0)
})

test('an unwritten change did not happen, but an answer of the service did', async () => {
  const store = new ServiceStateStore(path)
  await store.change(drop)
  await rm(dirname(path), { recursive: true })
  await writeFile(dirname(path), 'in the way')
  await expect(store.change(drop)).rejects.toThrow()
  expect((await store.read()).dropped).toEqual({ a: 1 })
  await expect(store.settle(drop)).rejects.toThrow()
  expect((await store.read()).dropped).toEqual({ a: 2 })

  await rm(dirname(path))
  // The state settled above was never written, so even a change that alters nothing saves it now.
  await store.change((state) => state)
  expect((await new ServiceStateStore(path).read()).dropped).toEqual({ a: 2 })
})

test('leaves a damaged file as it is', async () => {
  await new ServiceStateStore(path).read()
  await writeFile(path, '{"installationId":')
  // The first store would answer from memory; only a new one reads the damaged file.
  const store = new ServiceStateStore(path)
  await expect(store.read()).rejects.toThrow()
  await expect(store.change(drop)).rejects.toThrow()
  expect(await readFile(path, 'utf8')).toBe('{"installationId":')
})
