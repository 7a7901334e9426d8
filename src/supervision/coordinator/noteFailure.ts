import { liesTooFarAhead } from '../../routines/schedule/liesTooFarAhead.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { canGoOn, hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { giveWorkUp } from '../recovery/endWork.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import { recordFailure } from '../recovery/recordFailure.ts'
import { settleEffects } from '../recovery/settleEffects.ts'
import { admitRecoveryWork } from './admitRecoveryWork.ts'
import { type Assessment, assessFailure } from './assessFailure.ts'
import { dependencyOf } from './dependencyOf.ts'
import type { Failure } from './findFailure.ts'
import { type FoundWork, findRecoveryWork } from './findRecoveryWork.ts'
import { isObsolete } from './isObsolete.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/**
 * Sees to it that a failure has its work and its episode, once however often it is seen. Nothing when
 * it is not recovered: it is over, only the user can help, or nobody can tell yet.
 */
export async function noteFailure(context: RecoveryContext, failure: Failure, works: WorkRecord[]) {
  const found = await findRecoveryWork(context, failure, works)
  if (!found || (found.work && hasEnded(found.work))) return undefined
  if (hasFailedSince(found.work, failure, context.clock.now())) return undefined
  const revision = failureRevision(failure)
  const { work: known } = found
  if (known && canGoOn(known) && known.expectedRevisions.failure === revision) {
    // A kill may have left it with an older notice, for which no retry would be admitted.
    const work = await followNotice(context, known, failure)
    return work && { work, episode: await episodeOf(context, work) }
  }

  const assessment = await assessFailure(context, failure)
  if (assessment === 'deferred') context.waits.end()
  if (!assessment || assessment === 'deferred') return undefined
  const work = await requireWork(context, failure, assessment, found, works)
  if (!work) return undefined
  const { issue, target, observedAt } = failure
  const episode = await recordFailure(context, {
    workId: work.id,
    revision,
    dependencyKey: dependencyOf(work, failure, assessment),
    cause: assessment.cause,
    shape: shapeOf(failure),
    evidenceRevision: sha256Hex(JSON.stringify([issue.id, target, observedAt])),
    problem: assessment.problem,
    isRuntimePreparation: isRuntimePreparation(failure),
    observedAt,
    localAttempts: Number(work.checkpoint.inheritedLocalAttempts ?? 0),
  })
  const expectedRevisions = { ...work.expectedRevisions, failure: revision }
  return { work: { ...work, expectedRevisions }, episode }
}

/** The work that recovers a failure, as the failure has left it; nothing when nobody needs it. */
async function requireWork(
  context: RecoveryContext,
  failure: Failure,
  assessment: Assessment,
  found: FoundWork,
  works: WorkRecord[],
) {
  const { store } = context
  const { effects, cause } = assessment
  if (found.work?.state === 'reconcile' && cause !== 'uncertain-effects') {
    const key = effects?.evidenceRevision ?? sha256Hex(JSON.stringify(['read-only', found.id]))
    const { id: workId, generation } = found.work
    const disposition = effects?.disposition ?? 'reconciled'
    await settleEffects(context, {
      workId,
      generation,
      key,
      disposition,
      evidenceRevision: key,
    })
  }
  const stored =
    found.work === null
      ? await admitRecoveryWork(context, found.id, failure, assessment, works)
      : await store.readSupervision('work', found.id)
  const work = stored && (await followNotice(context, stored, failure))
  if (!work) return undefined
  try {
    await store.linkWork(work.workspaceId, failure.run.occurrenceId, [work.id])
  } catch (error) {
    if (!isRefused(error)) throw error
    if (!found.work) await giveWorkUp(context, work, 'cancelled')
    return undefined
  }
  const seen = withProblem(work, failure, assessment)
  if (!isObsolete(seen, await context.access.inspect(seen))) return seen
  await giveWorkUp(context, work, 'cancelled')
  return undefined
}

/** Once a retry has failed, its work belongs to the newer notice. */
async function followNotice({ store }: RecoveryContext, work: WorkRecord, { issue, run }: Failure) {
  const { checkpoint } = work
  const isSame =
    checkpoint.issueId === issue.id && checkpoint.sourceOccurrenceId === run.occurrenceId
  if (isSame) return work
  const moved: WorkRecord = {
    ...work,
    revision: work.revision + 1,
    checkpoint: { ...checkpoint, issueId: issue.id, sourceOccurrenceId: run.occurrenceId },
  }
  const isSaved = await store.commitSupervision({
    work: moved,
    expectedRevisions: { [`work:${work.id}`]: work.revision },
  })
  return isSaved ? moved : undefined
}

/**
 * A retry that has failed for another reason has a notice beside the first one. Their work belongs to the
 * newer one: written down in turns, each would count as a new failure in every pass.
 */
function hasFailedSince(work: WorkRecord | null, { observedAt }: Failure, now: Date) {
  const last = work?.checkpoint.failureObservedAt
  if (typeof last !== 'string' || liesTooFarAhead(last, now)) return false
  return Date.parse(last) > Date.parse(observedAt)
}

function withProblem(work: WorkRecord, failure: Failure, { problem }: Assessment): WorkRecord {
  const checkpoint = {
    ...work.checkpoint,
    recoveryProblemCode: problem.code,
    recoveryProblem: problem,
    runtimePreparationFailure: isRuntimePreparation(failure),
  }
  return { ...work, checkpoint }
}

function isRuntimePreparation({ receipt }: Failure) {
  return receipt.counts.runtimePreparation === 1
}

function failureRevision({ run, target, observedAt, problem }: Failure) {
  const { code, diagnostics, automaticRetry } = problem
  return sha256Hex(
    JSON.stringify([run.occurrenceId, target, observedAt, code, diagnostics, automaticRetry]),
  )
}

/** Equal for failures of which one explains the next. */
function shapeOf({ issue, problem }: Failure) {
  const diagnostics = problem.diagnostics?.map(({ stage, code, issue }) => [stage, code, issue])
  return sha256Hex(JSON.stringify([issue.routineId, issue.stepId, problem.code, diagnostics]))
}

function isRefused(error: unknown) {
  return (
    error instanceof ProductError &&
    (error.code === 'cancelled' || error.code === 'validation-failed')
  )
}
