/*
 * Covers two promises of the device key with real files: concurrent first calls agree on one key,
 * and a damaged file is refused and left as it was.
 */
import { readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { loadDeviceIdentity } from './loadDeviceIdentity.ts'

test('the first key wins, also against others that come at the same moment', async () => {
  const folder = await makeTestFolder()
  const file = join(folder, 'data/device-identity.json')
  const keys = ['0123456789abcdef', 'fedcba9876543210', 'aaaaaaaaaaaaaaaa']

  const answers = await Promise.all(keys.map((key) => loadDeviceIdentity(file, () => key)))
  expect(new Set(answers).size).toBe(1)
  expect(keys).toContain(answers[0])
  // The temporary files of the losers must be gone too.
  expect(await readdir(join(folder, 'data'))).toEqual(['device-identity.json'])
  expect((await stat(file)).mode & 0o777).toBe(0o600)

  // Five letters don't match the sixteen hex digits that the schema asks for.
  await writeFile(file, '{"deviceKey":"short"}\n')
  await expect(loadDeviceIdentity(file, () => keys[0]!)).rejects.toThrow(/Invalid local/)
  expect(await readFile(file, 'utf8')).toBe('{"deviceKey":"short"}\n')
})
