/*
 * Runs small named items through the two lanes and reads from a log in which order they began,
 * ended or were stopped.
 */
import { expect, test, vi } from 'vitest'
import { runKeyedWorkLanes } from './runKeyedWorkLanes.ts'

/** Items are named after their key and a number; each takes a turn of the event loop for each. */
function play(items: string[], options: { room?: boolean; failing?: string } = {}) {
  const { room = true, failing } = options
  const log: string[] = []
  const release = vi.fn()
  const acquireExtra = vi.fn(async () => (room ? { release } : null))
  const done = runKeyedWorkLanes({
    items,
    signal: new AbortController().signal,
    // a3 has the key a and takes three turns of the event loop.
    keys: (item) => [item[0]!],
    allowExtra: () => true,
    acquireExtra,
    async work(item, signal) {
      log.push(`+${item}`)
      for (let turn = 0; turn < Number(item[1]); turn++) {
        await new Promise((resolve) => setImmediate(resolve))
        if (item === failing) throw new Error(`${item} failed`)
        if (signal.aborted) return void log.push(`${item} stopped`)
      }
      log.push(`-${item}`)
    },
  })
  return { done, log, release, acquireExtra }
}

test('two lanes, but never two items with a key in common', async () => {
  // a1 is next in the list but shares its key with a3, so the second lane passes over it and takes
  // b9.
  const { done, log, release, acquireExtra } = play(['a3', 'a1', 'b9', 'b2'])
  await done
  // The first lane has nothing left to do beside b9, and waits for it.
  expect(log).toEqual(['+a3', '+b9', '-a3', '+a1', '-a1', '-b9', '+b2', '-b2'])
  // Holds only if room is given back each time, also when the second lane found no free item for
  // it.
  expect(release).toHaveBeenCalledTimes(acquireExtra.mock.calls.length)
})

test('without room for a second lane, one after the other', async () => {
  const { done, log } = play(['a1', 'b1', 'c1'], { room: false })
  await done
  expect(log).toEqual(['+a1', '-a1', '+b1', '-b1', '+c1', '-c1'])
})

test.each(['a1', 'b1'])(
  'a failure of %s stops the other lane before it is told',
  async (failing) => {
    const items = failing === 'a1' ? ['a1', 'b9', 'c1'] : ['a9', 'b1', 'c1']
    const { done, log, release, acquireExtra } = play(items, { failing })
    await expect(done).rejects.toThrow(`${failing} failed`)
    // Three entries and no more: the long item stops before its end, and c1 never begins.
    expect(log).toEqual([`+${items[0]}`, `+${items[1]}`, expect.stringMatching(/9 stopped$/)])
    expect(release).toHaveBeenCalledTimes(acquireExtra.mock.calls.length)
  },
)
