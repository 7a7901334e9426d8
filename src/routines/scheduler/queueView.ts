/*
 * Turns stored runs into the view of the queue, giving each waiting run one reason. Pauses and the
 * due time are judged by the circumstances passed in; the rest is read from the state and dispatch
 * that prepareRun saved.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type {
  RoutineQueueView,
  RoutineWaitingReason,
} from '../../shared/records/routineOverview.ts'
import type { RoutinePolicy, SetupWork } from './SchedulerNeeds.ts'
import { isPaused } from './waits.ts'

interface Given {
  running: RoutineOccurrence[]
  /** In their order. */
  waiting: RoutineOccurrence[]
  policy: RoutinePolicy
  setup: Pick<SetupWork, 'isPaused'> | undefined
  now: Date
}

/** The queue as it is stored: what each run waits for was found out in the last pass. */
export function queueView({ running, waiting, ...circumstances }: Given): RoutineQueueView {
  const queued = waiting.map((occurrence) => ({
    occurrence,
    waitingReason: waitingReasonOf(occurrence, circumstances),
  }))
  return { running, queued, checkedAt: circumstances.now.toISOString() }
}

function waitingReasonOf(
  run: RoutineOccurrence,
  { policy, setup, now }: Omit<Given, 'running' | 'waiting'>,
): RoutineWaitingReason {
  // The first match wins: a paused run that also lacks the network shows as paused, since a
  // connection alone wouldn't let it start.
  if (isPaused(run, policy)) return 'paused'
  if (run.setup && setup?.isPaused(run.setup.journeyId)) return 'paused'
  if (Date.parse(run.scheduledFor) > now.getTime()) return 'scheduled'
  if (run.state === 'waiting-for-network') return 'network'
  if (run.state === 'waiting-for-idle') return 'idle'
  // Must come before the state is read: withDependencyWait also sets waiting-for-capacity, and the
  // run would show as capacity instead of its real reason.
  if (run.dispatch?.dependencyWait) return run.dispatch.dependencyWait.reason
  return run.state === 'waiting-for-capacity' ? 'capacity' : 'queued'
}
