/*
 * Posts a cancelled and an exhausted run through `emitRunEvent` and checks that the main process
 * gets both events unchanged, while the diagnostics tell them apart. A recorder takes the place of
 * the shared `diagnostics`, and both of its methods write to one list, so the order of the records
 * is checked too.
 */
import { afterEach, expect, test } from 'vitest'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { emitRunEvent } from './emitRunEvent.ts'

// The installed recorder outlives its test, so one that does nothing replaces it afterwards.
afterEach(() => diagnostics.install({ emit() {}, capture() {} }))

test('a run that the user cancelled is not recorded as a failure', () => {
  const recorded: unknown[] = []
  diagnostics.install({
    emit: (event, fields) => recorded.push([event, fields]),
    capture: (event, failure, fields) => recorded.push([event, fields, String(failure)]),
  })
  const posted: unknown[] = []
  const main = { postToMain: (message: unknown) => posted.push(message) }
  const cancelled = failedEvent('cancelled', 'Claude Code process aborted by user')
  const exhausted = failedEvent('usage-exhausted', 'Claude is out of breath.')
  emitRunEvent(main, cancelled)
  emitRunEvent(main, exhausted)

  expect(posted).toEqual([
    { type: 'run-event', event: cancelled },
    { type: 'run-event', event: exhausted },
  ])
  // The event says `usage-exhausted`, but the diagnostics hold the mapped code `rate-limit`.
  const fields = { outcome: 'failed', stage: 'runtime', failureCode: 'rate-limit', count: 1 }
  expect(recorded).toEqual([
    ['runtime.cancelled', { outcome: 'cancelled' }],
    ['runtime.failed', fields, 'Error: Claude is out of breath.'],
  ])
})

function failedEvent(code: string, message: string): RunEvent {
  return {
    schemaVersion: 1,
    runId: 'run',
    mode: 'interactive',
    sequence: 3,
    occurredAt: '2030-05-01T08:00:00.000Z',
    parentRunId: null,
    type: 'failed',
    code,
    message,
    recoverable: true,
  }
}
