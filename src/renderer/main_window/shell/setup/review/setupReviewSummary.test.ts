/*
 * Checks how set-up jobs are condensed into what the review tells the user. One test gives the
 * summary jobs in mixed states, the other counts history days from overlapping ranges. Both build
 * their jobs with the same helper and call the functions directly, without rendering.
 */
import { expect, test } from 'vitest'
import type { SetupJob } from '../../../../../shared/records/setupJourney.ts'
import { historyDaysInReview } from '../preparation/historyDaysInReview.ts'
import { setupReviewSummary } from './setupReviewSummary.ts'

/**
 * The given fields are spread last so that they win over the defaults. The id is the kind, so two
 * jobs of one kind in a list would share an id.
 */
const makeJob = (job: Partial<SetupJob> & Pick<SetupJob, 'kind' | 'state'>): SetupJob => ({
  jobId: job.kind,
  phase: 'extended',
  sequence: 0,
  problem: null,
  historyRange: null,
  routineOccurrenceId: null,
  importBatchId: null,
  createdAt: '',
  updatedAt: '',
  progress: { completed: 0, total: 0, indeterminate: true },
  ...job,
})

test('sources stand by themselves, whatever else has failed', () => {
  const jobs = [
    makeJob({ kind: 'calendar-current', state: 'completed' }),
    makeJob({ kind: 'email-recent', state: 'pending' }),
    makeJob({ kind: 'email-history-30', state: 'needs-attention' }),
    makeJob({ kind: 'working-picture', state: 'running' }),
    makeJob({ kind: 'library-import', state: 'needs-attention' }),
  ]
  // Email has one pending and one failed job, and the failure decides its status. The running job
  // is current although a pending one stands before it.
  expect(setupReviewSummary({ jobs, workingPictureRefreshPending: false })).toMatchObject({
    active: true,
    incomplete: true,
    complete: false,
    current: { kind: 'working-picture' },
    sources: [
      { kind: 'email', status: 'Needs attention' },
      { kind: 'calendar', status: 'Complete' },
    ],
  })
})

test('days that mail and calendar both read count once', () => {
  const range = (from: number, through: number) => ({
    from: `2026-03-${from}T00:00:00Z`,
    through: `2026-03-${through}T00:00:00Z`,
  })
  const jobs = [
    makeJob({ kind: 'email-history-30', state: 'running', historyRange: range(15, 25) }),
    makeJob({ kind: 'calendar-history-30', state: 'pending', historyRange: range(10, 20) }),
    makeJob({ kind: 'email-history-60', state: 'completed', historyRange: range(10, 30) }),
  ]
  // The two unfinished jobs together span 10 to 25 March, which is 15 days; adding their lengths
  // would give 20. The completed job reaches to the 30th and must not stretch the span.
  expect(historyDaysInReview({ jobs })).toBe(15)
})
