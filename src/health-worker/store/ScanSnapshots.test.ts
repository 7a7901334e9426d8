/*
 * Checks that quick successive saves leave one file and that old files are removed by age.
 */
import { readdir, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { ScanSnapshots } from './ScanSnapshots.ts'

test('only the last scan of a pass is kept, and twenty passes', async () => {
  const folder = await makeTestFolder()
  for (let day = 1; day <= 25; day++) {
    const file = join(folder, `day-${day}.json`)
    await writeFile(file, '{}')
    // The times are in seconds, so a higher day is newer however fast the files are written.
    await utimes(file, day, day)
  }
  const snapshots = new ScanSnapshots(folder, 50)
  for (const run of ['first', 'second', 'last']) snapshots.saveLater(run, () => run)
  // With last.json there are 26 files; the newest 20 are that one and day-7 to day-25.
  const kept = Array.from({ length: 19 }, (_, index) => `day-${index + 7}.json`)
  await expect.poll(() => readdir(folder)).toHaveLength(20)
  expect((await readdir(folder)).sort()).toEqual([...kept, 'last.json'].sort())
})
