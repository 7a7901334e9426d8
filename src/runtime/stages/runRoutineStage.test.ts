/*
 * Checks that a stage ends promptly for each kind of failure, and that its ending is passed on.
 * Each case gives a piece of work, a time limit and perhaps a way for the caller to stop it. The
 * test then looks at the error, the signal the work was given, the one call of `cancel`, and what
 * went to diagnostics.
 */
import { expect, test, vi } from 'vitest'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { runRoutineStage } from './runRoutineStage.ts'

/**
 * Never settles and ignores its signal, so only the stage itself can bring the end.
 */
const forever = (_: AbortSignal) => new Promise<string>(() => {})
const timeout = { failureCode: 'timeout', code: 'internal' }
const cancelled = { failureCode: 'cancelled', code: 'cancelled' }

test.each([
  { name: 'work without an end', work: forever, timeoutMs: 20, end: timeout, outcome: 'timeout' },
  { name: 'no time at all', work: forever, timeoutMs: 0, end: timeout, outcome: 'timeout' },
  {
    name: 'a caller who gives up',
    work: forever,
    timeoutMs: 1000,
    stop: (caller: AbortController) => caller.abort(),
    end: cancelled,
    outcome: 'cancelled',
  },
  {
    name: 'a caller whose time is over',
    work: forever,
    timeoutMs: 1000,
    // The name of the abort reason makes the difference: `TimeoutError` ends the stage as a
    // timeout, other reasons as cancelled.
    stop: (caller: AbortController) => caller.abort(new DOMException('Late', 'TimeoutError')),
    end: timeout,
    outcome: 'timeout',
  },
  {
    name: 'a fault',
    work: (_: AbortSignal) => Promise.reject(new Error('Broken')),
    timeoutMs: 1000,
    end: { message: 'Broken' },
    outcome: 'failed',
  },
])('a stage with $name ends at once, and so does all that it began', async (given) => {
  const { timeoutMs, stop, end, outcome } = given
  const emitted: unknown[] = []
  const captured: unknown[] = []
  // Records what the stage reports, in place of a real log.
  diagnostics.install({
    emit: (event, fields) => emitted.push([event, fields]),
    capture: (event, _, fields) => captured.push([event, fields]),
  })
  const caller = new AbortController()
  const cancel = vi.fn()
  const work = vi.fn(given.work)
  const stage = runRoutineStage({
    stage: 'read',
    signal: caller.signal,
    timeoutMs,
    cancel,
    work: (signal) => work(signal),
  })
  stop?.(caller)
  await expect(stage).rejects.toMatchObject(end)
  // `cancel` is called in a later microtask, not awaited by the stage, so it gets a moment to run.
  await Promise.resolve()
  expect(cancel).toHaveBeenCalledOnce()
  // With no time at all the work is never begun. Otherwise its signal is aborted by the end, even
  // when the work failed by itself.
  expect(work.mock.calls.map(([signal]) => signal.aborted)).toEqual(timeoutMs ? [true] : [])
  const fields = { routineStage: 'read', outcome }
  const isCancelled = outcome === 'cancelled'
  expect(emitted).toMatchObject([[isCancelled ? 'runtime.cancelled' : 'routine.stage', fields]])
  // Cancelling is no issue to record, so it is only emitted.
  expect(captured).toEqual(isCancelled ? [] : [['routine.stage-issue', fields]])
})
