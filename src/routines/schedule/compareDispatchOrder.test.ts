/*
 * Lists fourteen waiting runs in the order in which they should go, sorts them from many starting
 * orders with compareDispatchOrder and expects the same list each time. The helpers build runs
 * around one fixed moment, ten o'clock, so every waiting time and deadline in the list is to be
 * read against it.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { compareDispatchOrder } from './compareDispatchOrder.ts'

const now = new Date('2030-05-01T10:00Z')
const at = (time: string) => `2030-05-01T${time}Z`

/** A run that was due and queued at a time of the morning. */
function waiting(
  occurrenceId: string,
  since: string,
  fields: Parameters<typeof makeOccurrence>[0] = {},
  turn = 0,
) {
  const dispatch = { queuedAt: at(since), startedAt: null, turn }
  return makeOccurrence({ occurrenceId, scheduledFor: at(since), dispatch, ...fields })
}

/**
 * The expiry lies an hour after now, so the demand counts as live; one that had expired would be
 * passed over when the urgency is found.
 */
const demand = (kind: 'freshness' | 'deliverable', deadline: string) => ({
  kind,
  requestedAt: at('09:00'),
  deadlineAt: at(deadline),
  expiresAt: at('11:00'),
  evidenceRevision: 'a'.repeat(64),
  scopeRevision: 'a'.repeat(64),
  preferenceRevision: at('08:00'),
})
/**
 * Both have sequence 0, so among runs ranked as setup the phase decides: the current one queued at
 * 09:55 goes before the extended one queued at 09:45.
 */
const setup = (phase: 'current' | 'extended') => ({
  setup: { journeyId: 'journey-1', phase, jobId: phase, jobKind: 'email-inbox', sequence: 0 },
})
const mail = { routineIds: ['email-triage' as const] }

test('the user first, then what is urgent, what has waited long, the setup and the rest', () => {
  // The two mail checks were both queued at 09:50 and have had a turn. Only the due time sets them
  // apart: 09:40 is late enough to count as a long wait, 09:50 is not.
  const ordered = [
    waiting('asked for', '09:59', { trigger: 'manual' }),
    waiting('for the next meeting', '09:59', { demand: demand('deliverable', '10:20') }),
    waiting('for a later meeting', '09:50', { demand: demand('deliverable', '10:40') }),
    waiting('overdue', '09:58', { demand: demand('freshness', '09:59') }),
    // These five have no rank among each other but their time in the queue.
    waiting('long waiting, oldest history', '09:00', setup('extended')),
    waiting('long waiting', '09:10'),
    waiting('long waiting, latest history', '09:20', setup('current')),
    waiting('late mail', '09:50', { ...mail, scheduledFor: at('09:40') }, 1),
    waiting('asked for, goes on', '09:56', { trigger: 'manual' }, 1),
    waiting('latest history', '09:55', setup('current')),
    waiting('oldest history', '09:45', setup('extended')),
    waiting('mail in time', '09:50', mail, 1),
    waiting('fresh enough', '09:57', { demand: demand('freshness', '10:30') }),
    waiting('later', '10:01', { trigger: 'manual' }),
  ]
  const names = ordered.map(({ occurrenceId }) => occurrenceId)
  for (let turn = 0; turn < ordered.length; turn++) {
    // Each pass starts at another run and appends those before it in reverse, so a rule that went
    // round in a circle, or left two runs equal, could show up as a different result.
    const shuffled = [...ordered.slice(turn), ...ordered.slice(0, turn).reverse()]
    const sorted = shuffled.sort((one, other) => compareDispatchOrder(one, other, now))
    expect(sorted.map(({ occurrenceId }) => occurrenceId)).toEqual(names)
  }
})
