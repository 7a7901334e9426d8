/*
 * Answers two questions about priority during set-up, from the state of the journey and its jobs
 * alone. Both functions first rule out the cases in which the set-up no longer has a claim, and
 * only then look at jobs, so the order of the early returns matters.
 */
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { SetupJourney } from '../records/setupJourney.ts'
import { isFirstSetupJob, isSetupJobActive } from './setupJobStates.ts'

/** Whether the set-up still prepares the first priorities, before everything that runs by itself. */
export function initialSetupReviewActive(journey: SetupJourney) {
  const { lifecycle, startRequest, taskPreparation } = journey
  // A pause counts here, though setupOccurrenceYields does not look at it.
  if (journey.existingWorkspace || journey.reviewPausedAt || journey.dismissedAt) return false
  if (lifecycle === 'ready' || lifecycle === 'completed') return false
  if (journey.partialCoverageAccepted) return false
  // Either outcome ends the wait even while jobs are still active, because the jobs are looked at
  // only further down.
  if (taskPreparation.status === 'empty' || taskPreparation.status === 'needs-attention')
    return false
  // A start request counts before its jobs exist. One in the phase needs-attention does not decide
  // by itself; the jobs do.
  if (startRequest && startRequest.phase !== 'needs-attention') return true
  const jobs = journey.jobs.filter(isFirstSetupJob)
  const hasEndedBadly = jobs.some(
    ({ state }) => state === 'needs-attention' || state === 'cancelled',
  )
  // One first job that failed or was cancelled outweighs others still active, and without any
  // first job the answer is false.
  return !hasEndedBadly && jobs.some(isSetupJobActive)
}

/** Whether a run that reads mail or calendar lets what matters more to the user go first. */
export function setupOccurrenceYields(
  { journeyId, acknowledgedAt, dismissedAt, existingWorkspace, jobs }: SetupJourney,
  { setup, routineIds }: Pick<RoutineOccurrence, 'setup' | 'routineIds'>,
) {
  // An occurrence without a setup, or from another journey, never yields.
  if (setup?.journeyId !== journeyId) return false
  if (acknowledgedAt || dismissedAt || existingWorkspace) return false
  // One of the two routines is enough: an occurrence with only calendar-refresh goes on to the
  // checks below.
  if (!routineIds.includes('email-triage') && !routineIds.includes('calendar-refresh')) return false
  const findsTasks = jobs.some(
    ({ kind, state }) =>
      kind.startsWith('commitments') && (state === 'queued' || state === 'running'),
  )
  const readsRecentMail = jobs.some((job) => job.kind === 'email-recent' && isSetupJobActive(job))
  // The search for tasks goes first in any phase. Recent mail goes first only before the extended
  // phase, so in an earlier phase an active email-recent job alone gives false.
  return findsTasks || (setup.phase === 'extended' && readsRecentMail)
}
