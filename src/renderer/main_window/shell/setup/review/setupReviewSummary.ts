/*
 * Condenses the set-up's jobs into one summary of the review. Finished imports are dropped first;
 * the remaining jobs decide the overall flags and the current job, and those whose kind starts
 * with a source's name also decide that source's status and the counts. Nothing is stored, so the
 * summary is worked out anew from the journey at each call.
 */
import type { SetupJob, SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import { isSetupImport, isSetupJobActive } from '../../../../../shared/setup/setupJobStates.ts'

export type SetupReviewSummary = ReturnType<typeof setupReviewSummary>

/** How the review of the user's sources stands, for the screens that tell of it. */
export function setupReviewSummary(
  journey: Pick<SetupJourney, 'jobs' | 'workingPictureRefreshPending'>,
) {
  const isRefreshPending = journey.workingPictureRefreshPending
  const planned = plannedReviewJobs(journey)
  const reviews = planned.filter(({ kind }) => sourceKinds.some((source) => isOf(source, kind)))
  // Takes the largest count that one job reports, not the sum: 120 and 300 give 300. The leading 0
  // keeps an empty list from yielding -Infinity.
  const most = (count: 'reviewedTotal' | 'reviewTargetTotal') =>
    Math.max(0, ...reviews.map(({ progress }) => progress[count] ?? 0))
  // A review can be active and incomplete at once, when one job has failed while another still
  // runs. An empty plan is not complete, hence the length check: every() is true for an empty
  // list.
  return {
    active: planned.some(isSetupJobActive) || isRefreshPending,
    incomplete: planned.some(hasSetupJobFailed),
    complete: planned.length > 0 && planned.every(isDone) && !isRefreshPending,
    emailReviewed: most('reviewedTotal'),
    emailReviewTargetTotal: most('reviewTargetTotal'),
    current: planned.find(({ state }) => state === 'running') ?? planned.find(isSetupJobActive),
    sources: sourceKinds.flatMap((kind) => {
      const own = reviews.filter((job) => isOf(kind, job.kind))
      // A source without jobs is left out, so statusOf never gets an empty list, which it would
      // call complete.
      return own.length > 0 ? [{ kind, status: statusOf(own) }] : []
    }),
  }
}

/** Those that read something; the others record finished imports. */
export const plannedReviewJobs = ({ jobs }: Pick<SetupJourney, 'jobs'>) =>
  jobs.filter((job) => !isSetupImport(job))

export const hasSetupJobFailed = ({ state }: SetupJob) =>
  state === 'needs-attention' || state === 'cancelled'

const sourceKinds = ['email', 'calendar'] as const
/**
 * The hyphen belongs to the match, so a kind must go on after the source's name, as in
 * email-recent.
 */
const isOf = (source: string, kind: SetupJob['kind']) => kind.startsWith(`${source}-`)
const isDone = ({ state }: SetupJob) => state === 'completed' || state === 'skipped'

function statusOf(jobs: readonly SetupJob[]) {
  if (jobs.every(isDone)) return 'Complete'
  return jobs.some(hasSetupJobFailed) ? 'Needs attention' : 'Reviewing'
}
