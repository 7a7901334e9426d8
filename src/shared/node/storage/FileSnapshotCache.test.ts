/*
 * Exercises the cache on real files and counts how often the loader or decoder is called. The
 * tests change, touch or remove the file between calls, because a kept value may be used only
 * while the file's key or its digest still matches. They also cover changes during a load and
 * failures in decoding.
 */
import { readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { sha256Hex } from '../sha256Hex.ts'
import { FileSnapshotCache } from './FileSnapshotCache.ts'

interface State {
  names: string[]
}

test('loads again only when the file changed, and gives every caller a copy', async () => {
  const { file, cache } = await makeCache('["a"]')
  const load = vi.fn(async () => ({ names: JSON.parse(await readFile(file, 'utf8')) }))

  const first = await cache.read(load)
  // The kept value is frozen and the caller has a clone, so this push neither fails nor shows in
  // the next projection.
  first.names.push('changed by the caller')
  expect(await cache.project(load, ({ names }) => names)).toEqual(['a'])
  expect(load).toHaveBeenCalledTimes(1)

  await writeFile(file, '["a","b"]')
  expect(await cache.read(load)).toEqual({ names: ['a', 'b'] })
  expect(load).toHaveBeenCalledTimes(2)
})

test('does not keep what was loaded while the file changed', async () => {
  const { file, cache } = await makeCache('old')
  // The file changes between the two looks at its revision, so the keys differ: the caller still
  // gets the value, but the next read has to load again.
  const loadDuringChange = async () => {
    await writeFile(file, 'changed')
    return { names: ['old'] }
  }
  expect(await cache.read(loadDuringChange)).toEqual({ names: ['old'] })
  expect(await cache.read(() => ({ names: ['new'] }))).toEqual({ names: ['new'] })
})

test('a touched file is not decoded again, a missing one is the fallback', async () => {
  const { file, cache } = await makeCache('["a"]')
  const decode = vi.fn((text: string) => ({ names: JSON.parse(text) }))
  const read = () =>
    cache.projectFileContent(
      decode,
      ({ names }) => names,
      () => ({ names: ['none'] }),
    )

  expect(await read()).toEqual(['a'])
  // The new times change the key but not the digest, so the decoded value moves to the new key.
  await utimes(file, 1, 1)
  expect(await read()).toEqual(['a'])
  expect(await cache.contentRevision()).toBe(sha256Hex('["a"]'))
  expect(decode).toHaveBeenCalledTimes(1)

  await rm(file)
  expect(await read()).toEqual(['none'])
  expect([await cache.revision(), await cache.contentRevision()]).toEqual([undefined, undefined])
  await writeFile(file, '["b"]')
  expect(await read()).toEqual(['b'])
})

test('a value never outlives its own bytes, whatever digest was known before it', async () => {
  const { file, cache } = await makeCache('["a"]')
  const decode = (text: string) => ({ names: JSON.parse(text) })
  const load = async () => decode(await readFile(file, 'utf8'))
  // Learns the digest of `["a"]`. The read of `["b"]` must drop it: kept beside the value b, it
  // would match again once the file holds `["a"]`, and b would be returned for a.
  await cache.contentRevision()
  await writeFile(file, '["b"]')
  await cache.read(load)
  await writeFile(file, '["a"]')
  await cache.contentRevision()
  expect(await cache.read(load)).toEqual({ names: ['a'] })
})

test('a text is decoded once, and a failure is not remembered', async () => {
  const { file, cache } = await makeCache('["a"]')
  const decode = vi.fn((text: string) => ({ names: JSON.parse(text) }))
  const read = () => cache.projectContent(decode, ({ names }) => names)

  expect([await read(), await read()]).toEqual([['a'], ['a']])
  expect(decode).toHaveBeenCalledTimes(1)
  // The failed decoding clears the snapshot and reaches the caller; the next text is decoded
  // afresh.
  await writeFile(file, 'broken')
  await expect(read()).rejects.toThrow(SyntaxError)
  await writeFile(file, '["c"]')
  expect(await read()).toEqual(['c'])
})

async function makeCache(text: string) {
  const folder = await makeTestFolder()
  const file = join(folder, 'state.json')
  await writeFile(file, text)
  return { file, cache: new FileSnapshotCache<State>(file) }
}
