import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineQueueView } from '../../../../shared/records/routineOverview.ts'
import type { RoutinePhase } from '../../../../shared/records/routineProgress.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { isFailureState, routineNeedsAttention } from '../../../../shared/routines/stepReceipts.ts'
import { isProgressWaiting } from '../../shell/routines/runStatus.ts'

export interface RefreshState {
  /** The user has asked for it, and there is no answer yet. */
  isStarting: boolean
  occurrence: RoutineOccurrence | null
  /** Why it waits in the queue. */
  waitingReason: RoutineQueueView['queued'][number]['waitingReason'] | null
  /** The latest news of it, while it goes on. */
  phase: RoutinePhase | null
}

export const isRefreshActive = ({ isStarting, occurrence }: RefreshState) =>
  isStarting || (occurrence !== null && isActiveOccurrence(occurrence))

/** What the button says: in full for those who can't see what stands around it. */
export function refreshLabel(state: RefreshState) {
  const { isStarting, occurrence, phase } = state
  if (!isRefreshActive(state)) return { full: 'Refresh priorities', short: 'Refresh priorities' }
  if (isStarting) return { full: 'Starting refresh…', short: 'Starting…' }
  if (phase === 'persisting') return { full: 'Saving…', short: 'Saving…' }
  const isAtWork = occurrence?.state === 'running' || (phase && !isProgressWaiting({ phase }))
  if (isAtWork) return { full: 'Refreshing…', short: 'Refreshing…' }
  return { full: 'Refresh queued…', short: 'Queued…' }
}

/** One line on a refresh that goes on. */
export function refreshProgressText(state: RefreshState) {
  const { isStarting, occurrence, waitingReason, phase } = state
  if (waitingReason === 'paused') return 'Refresh queued. Routines are paused in Work.'
  if (waitingReason === 'network' || occurrence?.state === 'waiting-for-network')
    return 'Waiting for Internet connection. Your refresh is queued.'
  if (waitingReason === 'capacity' || phase === 'waiting-for-capacity')
    return 'Waiting for AI capacity. Your refresh is queued.'
  if (waitingReason === 'idle' || phase === 'waiting-for-idle')
    return 'Waiting for idle time. Your refresh is queued.'
  if (phase === 'persisting') return 'Saving your priorities…'
  if (refreshLabel(state).full === 'Refreshing…')
    return 'Identifying your priorities and next actions…'
  return isStarting ? 'Starting your refresh…' : 'Your refresh is queued.'
}

/** Whether a refresh has ended with something that Work tells more about. */
export const isRefreshIncomplete = ({ occurrence }: RefreshState) =>
  occurrence !== null &&
  !isActiveOccurrence(occurrence) &&
  (isFailureState(occurrence.state) || occurrence.stepReceipts.some(routineNeedsAttention))
