import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt, StepVerification } from '../../shared/records/routineProgress.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { ExecutionScopes } from './ExecutionScopes.ts'

/** What the operations on a turn share. */
export interface TurnContext {
  store: RoutineStore
  clock: Pick<SystemClock, 'now'>
  scopes: ExecutionScopes
  verifier?: ClaimVerifier
  buildVersion: string
}

/** Compares what steps claim to have done with the documents and sources as they are now. */
export interface ClaimVerifier {
  /** What a later comparison must know of the time before the work. */
  capture(work: WorkRecord): Promise<Record<string, string>>
  verify(claim: Claim): Promise<ClaimVerdict>
}

export interface Claim {
  work: WorkRecord
  occurrence: RoutineOccurrence
  receipts: StepReceipt[]
  /** What earlier turns have proved of the same step, the latest first. */
  priorProofs(receipt: StepReceipt): AsyncIterable<StepReceipt>
}

export interface ClaimVerdict {
  status: StepVerification['status']
  evidenceRevision: string
  verifiedTargetIds: string[]
}
