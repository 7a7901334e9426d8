import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineProgress } from '../../shared/records/routineProgress.ts'

/** How a turn leaves its run: done with, in whatever way, or waiting for its next turn. */
export type TurnEnd = EndedRun | WaitingRun

interface EndedRun extends Pick<RoutineOccurrence, 'attention' | 'message'> {
  state: 'completed' | 'partial' | 'blocked' | 'failed'
}

/** What is not given stays as it is. */
interface WaitingRun
  extends Pick<RoutineOccurrence, 'message'>,
    Partial<Pick<RoutineOccurrence, 'startedAt' | 'continuation' | 'dispatch'>> {
  state: 'queued'
  /** How far the run has come over all its turns. */
  reached?: Pick<RoutineProgress, 'completed' | 'total' | 'currentStep'>
}
