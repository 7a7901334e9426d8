/*
 * Checks the stamps of 3 files, which are looked at directly, and of 700, which go through the
 * worker thread.
 */
import { utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { readStamps } from './readStamps.ts'

test.each([3, 700])(
  '%i files give their stamps in order, and null where one is missing or may still change',
  async (count) => {
    // The clock runs ten seconds ahead, so files written just now count as settled.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10_000 })
    onTestFinished(() => void vi.useRealTimers())
    const folder = await makeTestFolder()
    const files = Array.from({ length: count }, (_, index) => join(folder, `${index}.md`))
    await Promise.all(files.slice(1).map((file) => writeFile(file, 'A text')))
    // This one is dated by the shifted clock and thus still unsettled.
    await utimes(files[2]!, new Date(), new Date())

    const stamps = await readStamps(files)
    expect(stamps.map((stamp) => stamp !== null)).toEqual(
      files.map((_, index) => ![0, 2].includes(index)),
    )
    // All stamps but two differ, and null adds one value.
    expect(new Set(stamps).size).toBe(count - 1)
  },
)
