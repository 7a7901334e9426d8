/*
 * Checks how file changes are gathered, retried, reported and dropped, with fake timers in place
 * of real waiting. Each test enqueues changes through a small helper, moves the clock and reads
 * the batches that the mocked refresh received. The asynchronous way of advancing matters: it lets
 * promises settle in between, and the batcher sets its next timer only once a refresh has ended.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { WorkspaceBusyError } from '../../shared/errors/ProductError.ts'
import type { MemoryFileChange } from '../../shared/records/memoryRepository.ts'
import { ChangeBatcher, type FileChangeBatch } from './ChangeBatcher.ts'

const failures: unknown[] = []
let refresh: ReturnType<
  typeof vi.fn<(batch: FileChangeBatch, signal: AbortSignal) => Promise<void>>
>
let batcher: ChangeBatcher

beforeEach(() => {
  vi.useFakeTimers()
  failures.length = 0
  refresh = vi.fn(async () => {})
  batcher = new ChangeBatcher({ refresh, onFailure: (error) => failures.push(error) })
})
// Stops the batcher while the fake clock is still in place, so that none of its timers outlives
// the test.
afterEach(async () => {
  await batcher.stop()
  vi.useRealTimers()
})

/**
 * The memory before the change is a single document, named after the changed file unless a test
 * gives another name to tell batches apart.
 */
const change = (type: MemoryFileChange['type'], relativePath: string, before = relativePath) =>
  batcher.enqueue({
    before: [memoryDocument(before)],
    changedPath: `/vault/${relativePath}`,
    changes: [{ type, relativePath }],
  })
const refreshed = () => refresh.mock.calls.map(([batch]) => batch)

test('a burst becomes one batch, 200 ms after its first change', async () => {
  change('deleted', 'Plan.md', 'first.md')
  change('added', 'new.md')
  // 150 ms and the later 50 ms make 200 ms from the first change, so the changes in between did
  // not start the pause anew.
  await vi.advanceTimersByTimeAsync(150)
  // Added after its deletion, the file counts as changed and keeps its first place in the list.
  // The lower-case name below is a file of its own.
  change('added', 'Plan.md')
  change('added', 'plan.md')
  await vi.advanceTimersByTimeAsync(50)
  expect(refreshed()).toEqual([
    {
      before: [memoryDocument('first.md')],
      changedPath: '/vault/plan.md',
      changes: [
        { type: 'changed', relativePath: 'Plan.md' },
        { type: 'added', relativePath: 'new.md' },
        { type: 'added', relativePath: 'plan.md' },
      ],
    },
  ])
})

test('a busy workspace is asked again, each time later, and loses no change', async () => {
  refresh.mockRejectedValueOnce(new WorkspaceBusyError())
  refresh.mockRejectedValueOnce(new WorkspaceBusyError())
  change('added', 'a.md')
  await vi.advanceTimersByTimeAsync(200)
  change('added', 'b.md')
  // After one busy answer the pause is 1000 ms, after two it is 2000 ms. Each pair of steps stops
  // 1 ms short and then crosses the mark; the change to b.md does not shorten the wait.
  for (const [elapsed, calls] of [
    [999, 1],
    [1, 2],
    [1999, 2],
    [1, 3],
  ] as const) {
    await vi.advanceTimersByTimeAsync(elapsed)
    expect(refresh).toHaveBeenCalledTimes(calls)
  }
  // The refused batch goes back in front of what came meanwhile, so the older change is still
  // first.
  const paths = refreshed()
    .at(-1)!
    .changes.map(({ relativePath }) => relativePath)
  expect(paths).toEqual(['a.md', 'b.md'])
  expect(failures).toEqual([])
})

test('a failed batch is reported and the next one goes on', async () => {
  refresh.mockRejectedValueOnce(new Error('unreadable'))
  change('added', 'a.md')
  await vi.advanceTimersByTimeAsync(200)
  change('added', 'b.md')
  await vi.advanceTimersByTimeAsync(200)
  expect(failures).toEqual([new Error('unreadable')])
  // One change in each batch shows that the failed one was not merged into the next, unlike after
  // a busy answer.
  expect(refreshed().map(({ changes }) => changes.length)).toEqual([1, 1])
})

test('stopping tells the refresh under way, waits for it and drops the rest', async () => {
  let hasEnded = false
  refresh.mockImplementationOnce(async (_, signal) => {
    // Holds the refresh open until the stop signal comes, so the stop has something to wait for.
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    hasEnded = true
    throw new Error('stopped half way')
  })
  change('added', 'a.md')
  await vi.advanceTimersByTimeAsync(200)
  // Waits behind the running refresh without a timer of its own, and is dropped by the stop.
  change('added', 'b.md')
  await batcher.stop()
  expect(hasEnded).toBe(true)
  change('added', 'c.md')
  // Longer than the longest busy pause of 30 s, so even a late retry would have shown up.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(refresh).toHaveBeenCalledTimes(1)
  // The refresh did throw, but an error after the stop signal is not reported.
  expect(failures).toEqual([])
})
