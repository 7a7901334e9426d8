/*
 * Translates what a routine run says about itself into the state, problem and progress of its
 * set-up job. One path starts from the run as stored, the other from a progress event as it comes
 * in; both return a new job and keep its remaining fields. Counted work passes through the same
 * conversion on both paths, which caps the numbers and marks an unknown total.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'
import type { WorkProgress } from '../../shared/records/routineProgress.ts'
import type { SetupJob, SetupJobProgress } from '../../shared/records/setupJourney.ts'
import {
  isWaitingPhase,
  mergeSetupJobPhase,
  setupJobStateFor,
} from '../../shared/setup/setupJobStates.ts'
import { setupJobLabel } from '../../shared/setup/setupJobTexts.ts'

const mostCounted = 1_000_000

/** A job as its run stands in the store. */
export function jobOfRun(job: SetupJob, run: RoutineOccurrence): SetupJob {
  // A job that needs attention shows the first problem among the step receipts, or null if none
  // has one; other states clear it.
  const state = setupJobStateFor(run)
  return {
    ...job,
    state,
    routineOccurrenceId: run.occurrenceId,
    problem:
      state === 'needs-attention'
        ? (run.stepReceipts.find(({ problem }) => problem)?.problem ?? null)
        : null,
    progress: progressOfRun(job, run),
  }
}

function progressOfRun(job: SetupJob, run: RoutineOccurrence): SetupJobProgress {
  const { progress: stored, routineOccurrenceId } = job
  const { progress: reported } = run
  const isOffline = run.state === 'waiting-for-network'
  const isActive = ['queued', 'running'].includes(setupJobStateFor(run))
  let progress = stored
  if (run.occurrenceId !== routineOccurrenceId && isActive)
    progress = { ...stored, phase: 'queued', message: setupJobLabel(job) }
  if (stored.phase === 'waiting-for-network' && !isOffline)
    progress = { ...stored, phase: 'queued', message: run.message }
  const isNewer = !stored.checkpointAt || (reported && reported.checkpointAt > stored.checkpointAt)
  // Builds on the stored progress, so newer counted work replaces a queued phase and message set
  // above. An older or equal checkpoint changes nothing.
  if (reported?.work && isNewer)
    progress = {
      ...stored,
      ...countsOf(reported.work),
      phase: mergeSetupJobPhase(stored.phase, reported.phase),
      message: reported.message,
      checkpointAt: reported.checkpointAt,
    }
  // Being offline is applied last and overrides phase and message, while the counts reached so far
  // remain.
  if (!isOffline) return progress
  return {
    ...progress,
    phase: 'waiting-for-network',
    message: 'Waiting for Internet connection.',
  }
}

/** A job as its run has just reported. */
export function jobInProgress(job: SetupJob, event: RoutineProgressEvent, now: string): SetupJob {
  const { phase, completed, total, message, work } = event
  const isWaiting = isWaitingPhase(phase)
  // A waiting report without work leaves the counts alone. Otherwise bare counts are marked
  // indeterminate, but work is spread later and wins: a work total of 10 makes them determinate, a
  // null one gives total 0 and indeterminate.
  return {
    ...job,
    state: isWaiting ? 'queued' : 'running',
    problem: null,
    progress: {
      ...job.progress,
      ...(!isWaiting && {
        completed: limited(completed),
        total: limited(total),
        indeterminate: true,
      }),
      phase: mergeSetupJobPhase(job.progress.phase, phase),
      message,
      ...(work && countsOf(work)),
      checkpointAt: now,
    },
  }
}

function countsOf(work: WorkProgress): Partial<SetupJobProgress> {
  const { completed, total, unit, scopeRevision, scopeLabel, reviewedTotal, reviewTargetTotal } =
    work
  return {
    completed: limited(completed),
    total: limited(total ?? 0),
    indeterminate: total === null,
    unit,
    scopeRevision,
    ...(scopeLabel && { scopeLabel }),
    ...(reviewedTotal !== undefined && { reviewedTotal }),
    ...(reviewTargetTotal !== undefined && { reviewTargetTotal }),
  }
}

/**
 * Caps from above only: 1,200,000 becomes 1,000,000.
 */
function limited(count: number) {
  return Math.min(count, mostCounted)
}
