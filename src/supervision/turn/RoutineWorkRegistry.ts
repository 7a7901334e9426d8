import type { StageRetries } from '../../runtime/stages/stageBudgets.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { MemoryReviewJudgment } from '../../shared/records/memoryReviews.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineContinuation, StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { admitWorks } from './admitWorks.ts'
import { archiveCheckpoint, archiveReview, type ReviewedDocument } from './archiveAttempt.ts'
import { checkpointCaptureBatch } from './checkpointCaptureBatch.ts'
import { ExecutionScopes } from './ExecutionScopes.ts'
import { inspectLocalContinuation } from './inspectLocalContinuation.ts'
import { noteSourceReads } from './noteSourceReads.ts'
import { type AccountBinder, type PreparationRequest, prepareRuntime } from './prepareRuntime.ts'
import { RoutineTurnJournal } from './RoutineTurnJournal.ts'
import { type RunSource, reconcileCompletedRoots } from './reconcileCompletedRoots.ts'
import { recordAttempt } from './recordAttempt.ts'
import { SupervisedRetries } from './SupervisedRetries.ts'
import type { TurnContext } from './TurnContext.ts'
import { reusableStep, verifyAttempt } from './verifyAttempt.ts'

type Needs = Omit<TurnContext, 'scopes'>

/**
 * The works behind the runs of routines. Each turn of a run admits its works, writes through its
 * journal, and at its end has its claims verified and recorded, so that whatever stops it in between
 * leaves nothing that recovery can't find.
 */
export class RoutineWorkRegistry {
  #context: TurnContext

  constructor(needs: Needs) {
    this.#context = { ...needs, scopes: new ExecutionScopes() }
  }

  /** Does the work of one turn. Whatever it leaves running can't write once it has ended. */
  withExecutionScope<T>(work: () => Promise<T>, isDispatchCurrent?: () => boolean) {
    return this.#context.scopes.run(work, isDispatchCurrent)
  }

  admit(run: RoutineOccurrence, admittedProfile?: RunProfile) {
    return admitWorks(this.#context, run, admittedProfile)
  }

  /** What the stages of the turn may try again. */
  retryBudget(run: RoutineOccurrence): StageRetries {
    return new SupervisedRetries(this.#context, run)
  }

  /** By default for the run's main routine; `stepId` is named with each change of memory. */
  journal(run: RoutineOccurrence, routineId?: RoutineId, stepId?: string) {
    return new RoutineTurnJournal(this.#context, run, routineId, stepId)
  }

  prepareRuntime(request: PreparationRequest, runtime: AccountBinder) {
    return prepareRuntime(this.#context, request, runtime)
  }

  verifyAttempt(run: RoutineOccurrence) {
    return verifyAttempt(this.#context, run)
  }

  async recordAttempt(run: RoutineOccurrence) {
    await recordAttempt(this.#context, run)
    await noteSourceReads(this.#context, run)
  }

  reusableStep(run: RoutineOccurrence, receipt: StepReceipt) {
    return reusableStep(this.#context, run, receipt)
  }

  checkpointCaptureBatch(
    run: RoutineOccurrence,
    receipt: StepReceipt,
    continuation: RoutineContinuation,
  ) {
    return checkpointCaptureBatch(this.#context, run, receipt, continuation)
  }

  archiveCheckpoint(run: RoutineOccurrence, receipt: StepReceipt) {
    return archiveCheckpoint(this.#context, run, receipt)
  }

  archiveReview(
    run: RoutineOccurrence,
    routineId: RoutineId,
    judgments: MemoryReviewJudgment[],
    documents: ReviewedDocument[],
  ) {
    return archiveReview(this.#context, run, routineId, judgments, documents)
  }

  reconcileCompletedRoots(workspaceId: string, source: RunSource, pendingWork?: WorkRecord[]) {
    return reconcileCompletedRoots(this.#context, workspaceId, source, pendingWork)
  }

  inspectLocalContinuation(run: RoutineOccurrence) {
    return inspectLocalContinuation(this.#context, run)
  }
}
