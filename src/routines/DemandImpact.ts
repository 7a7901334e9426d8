import type { QueuedDemandEntry } from '../shared/node/supervision/dependencyIncident.ts'
import type { DemandKind } from '../shared/records/routineProgress.ts'

/** A result that somebody needs by a time, and that isn't there. */
interface Need {
  kind: DemandKind
  deadlineAt: string
  evidenceRevision: string
  /** Empty: the routine's whole scope. */
  targetIds: string[]
}

/** The result waits for the recovery of a failure. */
export interface FailedDemand extends Need {
  issueId: string
  /** Names the need, whichever run is to fulfil it. */
  identity?: string
}

/** The result waits for a run that has not begun. */
export interface QueuedDemand extends Need {
  identity: string
  occurrenceId: string
  routineId: QueuedDemandEntry['routineId']
  /** The `queuedDemandFingerprint` of the run. */
  fingerprint: string
}

export type DemandImpact = FailedDemand | QueuedDemand
