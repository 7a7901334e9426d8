import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type {
  RoutineHistoryRange,
  RoutineProblem,
} from '../../../shared/records/routineProgress.ts'
import type { SourceAccess, SourceGap, SourceObservation } from '../../../shared/records/sources.ts'
import type { CollectionSummary } from '../captureRecords.ts'

export type SourceResource = SourceAccess['resource']

/** A source that could not be read, or the accounts of a resource that could not be found. */
export interface CollectionFailure {
  access: SourceAccess | null
  resource: SourceResource
  failure: SourceFailure
  observedAt: string
  deferred?: RoutineProblem
}

/** What a collection has come to. */
export interface CollectedSources {
  range: RoutineHistoryRange
  evidence: CaptureEvidence[]
  failures: CollectionFailure[]
  completed: SourceObservation[]
  discoveries: CollectionSummary['discoveries']
  /** There is more to read, in the next turn. */
  pending: boolean
  gaps: SourceGap[]
  acquisitionComplete: boolean
  coverageComplete: boolean
  /** Another text whenever a turn has got on. */
  reached: string
}

/** As it is saved, without the evidence. */
export function summaryOf(collected: CollectedSources): CollectionSummary {
  const { evidence: _, reached: __, ...summary } = collected
  return { ...summary, pending: false }
}
