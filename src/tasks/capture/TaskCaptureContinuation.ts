import type { RoutineHistoryRange } from '../../shared/records/routineProgress.ts'
import type { RunConfiguration } from '../../shared/records/runProfiles.ts'

/** Ends a pass whose time is over. What it has saved is the beginning of the next turn. */
export class TaskCaptureContinuation extends Error {
  override readonly name = 'TaskCaptureContinuation'
  readonly range: RoutineHistoryRange
  /** The AI that has worked so far. */
  readonly configuration: RunConfiguration | null
  /** How far it has come: a turn that gets no further than the one before has to wait. */
  readonly reached: string

  constructor(
    range: RoutineHistoryRange,
    configuration: RunConfiguration | null = null,
    reached = '',
  ) {
    super('Task Capture will continue in a fresh dispatch.')
    this.range = { from: range.from, through: range.through }
    this.configuration = configuration
    this.reached = reached
  }
}
