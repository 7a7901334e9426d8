/*
 * Verifies the receipt of one capture batch and then has the store save it together with the
 * continuation, in the name of the work that owns the step. Verification comes first, so an
 * unproved batch never reaches the store. When the store call fails, the saved run and work are
 * read back to tell a lost answer from a real refusal.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { captureBatchCheckpointSchema } from '../../shared/node/supervision/capturePublication.ts'
import { recordDigest } from '../../shared/node/supervision/recordDigest.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineContinuation, StepReceipt } from '../../shared/records/routineProgress.ts'
import { workOfStep } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'
import { verifyAttempt } from './verifyAttempt.ts'

/** Saves one batch of a task capture, whose tasks are all placed, and queues the run for the next. */
export async function checkpointCaptureBatch(
  context: TurnContext,
  run: RoutineOccurrence,
  receipt: StepReceipt,
  continuation: RoutineContinuation,
): Promise<RoutineOccurrence> {
  const { scopes, store, verifier } = context
  scopes.assertCurrent()
  if (!verifier) {
    throw new ProductError('uncertain-outcome', 'Capture batch verification is unavailable.')
  }
  // The copy carries this batch's receipt alone, which is why the first receipt of the answer is
  // the one to look at.
  const attempt = await verifyAttempt(context, {
    ...run,
    state: 'queued',
    completedAt: null,
    stepReceipts: [receipt],
  })
  const [verified] = attempt.stepReceipts
  // A missing receipt or one without a verification is refused too, since both give undefined
  // here.
  if (verified?.verification?.status !== 'verified') {
    throw new ProductError('uncertain-outcome', 'Capture placements must verify before continuing.')
  }

  const { workspaceId, occurrenceId, generation = 0, dispatch } = run
  // Read only after verification, so that the owner below names the work's revision as it stands
  // then.
  const work = workOfStep(
    run,
    await store.workForOccurrence(workspaceId, occurrenceId),
    'task-capture',
  )
  if (work?.routineId !== 'task-capture') {
    throw new ProductError('cancelled', 'Capture checkpoint admission is unavailable.')
  }
  const executionToken = String(work.checkpoint.executionToken)
  if (scopes.present && scopes.present.token !== executionToken) {
    throw new ProductError('cancelled', 'Capture checkpoint execution has stopped.')
  }
  // Work and run count their generations separately, and the owner names both.
  const owner = {
    workId: work.id,
    workspaceId,
    occurrenceId,
    executionToken,
    generation: work.generation,
    revision: work.revision,
    runGeneration: generation,
    turn: dispatch?.turn ?? 0,
  }
  try {
    // The await keeps a rejection inside this try; a bare return would pass it to the caller past
    // the catch.
    return await store.checkpointCaptureBatch({ owner, receipt: verified, continuation })
  } catch (failure) {
    // A turn that has ended meanwhile must fail here, even if its batch was saved.
    scopes.assertCurrent()
    // The store may have saved it, and only its answer was lost.
    const saved = await store.occurrence(occurrenceId)
    const savedWork = await store.readSupervision('work', work.id)
    if (saved && isCheckpointed(saved, verified, work, savedWork)) return saved
    throw failure
  }
}

/**
 * A queued run alone proves nothing, so the work must also be pending, its batch must carry the
 * digest of the publication held before the call, and the run must contain this very receipt.
 */
function isCheckpointed(
  { state, stepReceipts }: RoutineOccurrence,
  receipt: StepReceipt,
  before: WorkRecord,
  after: WorkRecord | null,
) {
  const publication = before.checkpoint.publication
  // A missing or malformed batch gives undefined, which equals no digest, so the first failure is
  // thrown again.
  const batch = captureBatchCheckpointSchema.safeParse(after?.checkpoint.captureBatch).data
  return (
    state === 'queued' &&
    after?.state === 'pending' &&
    typeof publication === 'object' &&
    publication !== null &&
    batch?.publication === recordDigest(publication) &&
    stepReceipts.some((saved) => isSameJson(saved, receipt))
  )
}
