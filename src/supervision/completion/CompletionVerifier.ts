import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { StepReceipt, StepVerification } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { Claim, ClaimVerdict, ClaimVerifier } from '../turn/TurnContext.ts'

type Status = StepVerification['status']

/** What one step of a run says that it has done. */
export interface ReceiptClaim extends Pick<Claim, 'work' | 'occurrence'> {
  receipt: StepReceipt
  /** What earlier turns have proved of the same step, the latest first. */
  earlier(): AsyncIterable<StepReceipt>
}

export interface ReceiptCheck {
  /**
   * `superseded`: somebody has changed the results since. `needs-recovery`: something is missing, and
   * may be done again. `uncertain-effects`: what was changed has to be settled first.
   */
  status: Status
  /** On what this rests. */
  evidence: unknown
  /** The targets of the receipt that are proved. */
  targets: string[]
}

/** Compares the work of one routine with its results as they are now; throws what it can't read. */
export interface CompletionCheck {
  /** What it must know of the time before the work. */
  capture?(work: WorkRecord): Promise<Record<string, string>>
  verify(claim: ReceiptClaim): Promise<ReceiptCheck>
}

/** By the step, or else by its routine. Whoever builds a routine's results writes their check. */
export type CompletionChecks = Partial<Record<RoutineId | SharedStep, CompletionCheck>>
type SharedStep = 'maintenance-checkpoint' | 'trash-retention'

/** Nothing is done because a step says so: each claim is compared with what it is about. */
export class CompletionVerifier implements ClaimVerifier {
  #find: (name: string) => CompletionCheck | undefined

  /** `find` knows the checks that subjects bring with their routines. */
  constructor(
    checks: CompletionChecks,
    find: (name: string) => CompletionCheck | undefined = () => undefined,
  ) {
    const shared = new Map(Object.entries(checks))
    this.#find = (name) => shared.get(name) ?? find(name)
  }

  async capture(work: WorkRecord) {
    return (await this.#find(work.routineId)?.capture?.(work)) ?? {}
  }

  async verify({ receipts, priorProofs, work, occurrence }: Claim): Promise<ClaimVerdict> {
    const checks: ReceiptCheck[] = []
    for (const receipt of receipts) {
      const earlier = () => priorProofs(receipt)
      checks.push(await this.#verifyReceipt({ work, occurrence, receipt, earlier }))
    }
    const found = new Set(checks.map(({ status }) => status))
    return {
      status: worstFirst.find((status) => found.has(status)) ?? 'needs-recovery',
      evidenceRevision: recordDigest([work.id, work.generation, checks]),
      verifiedTargetIds: checks.flatMap(({ targets }) => targets),
    }
  }

  async #verifyReceipt(claim: ReceiptClaim): Promise<ReceiptCheck> {
    const { receipt, work } = claim
    const check = this.#find(receipt.stepId) ?? this.#find(work.routineId)
    try {
      if (check) return await check.verify(claim)
    } catch (failure) {
      // What can't be read proves nothing.
      diagnostics.capture('routine.issue', failure)
    }
    const status = claimsChanges(receipt) ? 'uncertain-effects' : 'needs-recovery'
    return { status, evidence: [receipt.stepId, 'readback-unavailable'], targets: [] }
  }
}

const worstFirst: Status[] = ['uncertain-effects', 'needs-recovery', 'superseded', 'verified']

function claimsChanges({ actionReceiptIds, repairReceiptIds, priorProof, counts }: StepReceipt) {
  return (
    actionReceiptIds.length > 0 ||
    repairReceiptIds.length > 0 ||
    priorProof !== undefined ||
    (counts.mutations ?? 0) > 0
  )
}
