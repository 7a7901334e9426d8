import type { RoutinePhase } from '../records/routineProgress.ts'
import type { RoutineState } from '../records/routines.ts'
import type { SetupCollectionStatus, SetupJob, SetupJobState } from '../records/setupJourney.ts'

/** Still has something to do. */
export function isSetupJobActive({ state }: Pick<SetupJob, 'state'>) {
  return state === 'pending' || state === 'queued' || state === 'running'
}

/** A job that records a finished import, and never runs. */
export function isSetupImport({ kind }: Pick<SetupJob, 'kind'>) {
  return kind === 'library-import' || kind === 'conversation-import'
}

/** The jobs before the first priorities, and those right after them. */
export function isFirstSetupJob(job: Pick<SetupJob, 'phase' | 'kind'>) {
  return job.phase !== 'extended' && !isSetupImport(job)
}

/** The state of a job by that of its run. */
export function setupJobStateFor({ state }: { state: RoutineState }): SetupJobState {
  switch (state) {
    case 'waiting-for-network':
    case 'waiting-for-capacity':
    case 'waiting-for-idle':
      return 'queued'
    case 'partial':
    case 'blocked':
    case 'failed':
      return 'needs-attention'
    default:
      return state
  }
}

export function setupPhaseStatusOf(jobs: readonly Pick<SetupJob, 'state'>[]) {
  const has = (...states: SetupJobState[]) => jobs.some(({ state }) => states.includes(state))
  const status: SetupCollectionStatus =
    (jobs.length === 0 && 'not-started') ||
    (has('needs-attention') && 'needs-attention') ||
    (has('running') && 'running') ||
    (has('pending', 'queued') && 'queued') ||
    (has('cancelled') && 'cancelled') ||
    'completed'
  return status
}

export function isWaitingPhase(phase: RoutinePhase) {
  return (
    phase === 'queued' ||
    phase === 'waiting-for-network' ||
    phase === 'waiting-for-capacity' ||
    phase === 'waiting-for-idle'
  )
}

/** Work that waits for its next turn still shows what it had reached. */
export function mergeSetupJobPhase(previous: string | undefined, reported: RoutinePhase) {
  return isWaitingPhase(reported) ? (previous ?? reported) : reported
}
