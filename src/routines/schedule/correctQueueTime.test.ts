/*
 * Checks that correctQueueTime moves both the queue time and the due time of a run queued far
 * ahead to now, and leaves another run alone.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { correctQueueTime } from './correctQueueTime.ts'

test('a run that a clock two years ahead has queued is due now; a planned retry keeps its time', () => {
  const now = new Date('2030-05-01T10:00:00.000Z')
  const queued = (queuedAt: string, scheduledFor: string) =>
    makeOccurrence({ scheduledFor, dispatch: { queuedAt, startedAt: null, turn: 0 } })

  const wrong = queued('2032-05-01T10:00Z', '2032-05-01T10:15Z')
  const time = now.toISOString()
  expect(correctQueueTime(wrong, now)).toEqual(queued(time, time))

  // The queue time alone decides, so a due time 15 minutes ahead stays, and toBe expects the very
  // same object.
  const retry = queued('2030-05-01T10:00Z', '2030-05-01T10:15Z')
  expect(correctQueueTime(retry, now)).toBe(retry)
})
