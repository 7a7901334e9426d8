import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type {
  RoutineQueueView,
  RoutineWaitingReason,
} from '../../shared/records/routineOverview.ts'
import type { RoutinePolicy } from './SchedulerNeeds.ts'
import { isPaused } from './waits.ts'

interface Given {
  running: RoutineOccurrence[]
  /** In their order. */
  waiting: RoutineOccurrence[]
  policy: RoutinePolicy
  now: Date
}

/** The queue as it is stored: what each run waits for was found out in the last pass. */
export function queueView({ running, waiting, policy, now }: Given): RoutineQueueView {
  const queued = waiting.map((occurrence) => ({
    occurrence,
    waitingReason: waitingReasonOf(occurrence, policy, now),
  }))
  return { running, queued, checkedAt: now.toISOString() }
}

function waitingReasonOf(
  run: RoutineOccurrence,
  policy: RoutinePolicy,
  now: Date,
): RoutineWaitingReason {
  if (isPaused(run, policy)) return 'paused'
  if (Date.parse(run.scheduledFor) > now.getTime()) return 'scheduled'
  if (run.state === 'waiting-for-network') return 'network'
  if (run.state === 'waiting-for-idle') return 'idle'
  if (run.dispatch?.dependencyWait) return run.dispatch.dependencyWait.reason
  return run.state === 'waiting-for-capacity' ? 'capacity' : 'queued'
}
