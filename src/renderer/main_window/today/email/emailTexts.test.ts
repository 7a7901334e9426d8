/*
 * Checks what the email panel says about its state and which review it reports. The table passes a
 * view and an optional occurrence through three functions and compares two texts and a flag, with
 * defaults filling whatever a row leaves out. The second test feeds queues to the picker and
 * compares the chosen id and whether it blocks another review.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../../../test/support/routineRuns.ts'
import {
  defaultEmailTriageAccountState,
  type EmailTriageAccountState,
  type EmailTriageView,
} from '../../../../shared/records/emailTriage.ts'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import { emptyTriageText, isMailExpected, triageStatusText } from './emailTexts.ts'
import { pickEmailTriageOccurrence } from './pickEmailTriageOccurrence.ts'

const checkedAt = '2030-05-01T11:00:00Z'
const earlier = '2030-05-01T09:00:00Z'

/**
 * Each partial status is laid over the default state and becomes one account, so a row names only
 * what it is about. The facts are spread last and can replace any field of the view.
 */
function makeView(
  statuses: Partial<EmailTriageAccountState>[],
  facts: Partial<EmailTriageView> = {},
): EmailTriageView {
  const accounts = statuses.map((status, index) => ({
    accountId: `account-${index}`,
    address: 'ada@example.com',
    provider: 'gmail' as const,
    canSaveDraft: true,
    status: { ...defaultEmailTriageAccountState(), ...status },
  }))
  return {
    sourceState: 'ready',
    accounts,
    items: [],
    dismissed: [],
    drafts: [],
    pending: 0,
    ...facts,
  }
}
/**
 * The rows tell the two codes apart: a timeout makes the review incomplete, while an incomplete
 * batch merely waits to be continued.
 */
const failure = (code: 'incomplete' | 'timeout') => ({
  stage: 'scan' as const,
  code,
  issue: 'batch-incomplete' as const,
  resource: 'mail' as const,
  provider: 'gmail' as const,
  count: 1,
  retryable: true,
})
/**
 * Due unless a test says otherwise, as it is scheduled two hours before checkedAt, the moment the
 * picker judges by.
 */
const makeRun = (facts: Partial<RoutineOccurrence> = {}) =>
  makeOccurrence({ routineIds: ['email-triage'], state: 'queued', scheduledFor: earlier, ...facts })
/**
 * On a running occurrence the phase selects the saving text; on a queued one the mere presence of
 * progress means that the review has begun.
 */
const progress = {
  phase: 'persisting' as const,
  completed: 1,
  total: 2,
  currentStep: 'Saving',
  message: '',
  checkpointAt: checkedAt,
}

test.each([
  {
    name: 'the account that was checked first says how old the list is',
    view: makeView([{ checkedAt }, { checkedAt: earlier }]),
    texts: [`Checked ${earlier}`, 'Nothing needs attention.'],
  },
  {
    name: 'a failure of one account',
    view: makeView([{ checkedAt }, { checkedAt, failures: [failure('timeout')] }]),
    texts: ['Email review incomplete', 'No email results yet.'],
  },
  {
    name: 'the next batch is no failure',
    view: makeView([{ checkedAt, failures: [failure('incomplete')] }], { pending: 3 }),
    texts: [`Checked ${checkedAt}`, 'Email review is waiting to continue.'],
  },
  {
    name: 'before the first check',
    view: makeView([{}]),
    texts: ['Not checked yet', 'Your first email check has not run yet.'],
    isExpected: true,
  },
  {
    name: 'while results are saved',
    view: makeView([{}]),
    occurrence: makeRun({ state: 'running', progress }),
    texts: ['Saving email results…', 'Results appear here as they’re saved.'],
    isExpected: true,
  },
  {
    name: 'between two turns of a review',
    view: makeView([{}]),
    occurrence: makeRun({ progress }),
    texts: ['Reviewing email…', 'Results appear here as they’re saved.'],
    isExpected: true,
  },
])('$name', ({ view, occurrence = null, texts, isExpected = false }) => {
  // The formatter returns the time unchanged, so the expected texts hold the ISO string and depend
  // on no locale or time zone.
  const triage = { view, occurrence, isInProgress: occurrence !== null }
  const found = [triageStatusText(triage, (time) => time), emptyTriageText(triage)]
  expect([...found, isMailExpected(triage)]).toEqual([...texts, isExpected])
})

test('a review that is due blocks another one, but not the long reading of older mail', () => {
  const setup = (phase: 'recent' | 'extended', sequence: number) =>
    makeRun({
      occurrenceId: phase,
      setup: { phase, sequence, journeyId: 'journey', jobId: 'job', jobKind: 'email' },
    })
  // Scheduled 22 hours after checkedAt, so it is dropped as not yet due.
  const later = makeRun({ scheduledFor: '2030-05-02T09:00:00Z' })
  const pick = (running: RoutineOccurrence[], queued: RoutineOccurrence[]) => {
    const waiting = queued.map((occurrence) => ({ occurrence, waitingReason: 'queued' as const }))
    const found = pickEmailTriageOccurrence({ running, queued: waiting, checkedAt })
    return [found.occurrence?.occurrenceId ?? null, found.isBlocking]
  }
  expect(pick([], [later])).toEqual([null, false])
  expect(pick([], [setup('extended', 1)])).toEqual(['extended', false])
  // Neither has progress, so the lower sequence wins although it stands second in the queue.
  expect(pick([], [setup('extended', 2), setup('recent', 1)])).toEqual(['recent', true])
  const running = { ...setup('extended', 1), state: 'running' as const }
  // The running review is the one reported, but the daily one, which has no setup phase, makes the
  // result blocking.
  expect(pick([running], [makeRun({ occurrenceId: 'daily' })])).toEqual(['extended', true])
})
