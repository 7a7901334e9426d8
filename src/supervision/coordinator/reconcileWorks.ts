import { liesTooFarAhead } from '../../routines/schedule/liesTooFarAhead.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { localWorkVerified } from '../../shared/node/supervision/localWork.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { incidentId } from '../recovery/dependencyKeys.ts'
import { completeWork, giveWorkUp } from '../recovery/endWork.ts'
import { claimNotice } from '../recovery/escalations.ts'
import { ownDependency } from '../recovery/newEpisode.ts'
import { recordFailure } from '../recovery/recordFailure.ts'
import { rootWorks } from '../turn/runWorks.ts'
import { isObsolete } from './isObsolete.ts'
import type { RecoveryContext } from './RecoveryContext.ts'
import { readEndedRun } from './readEndedRun.ts'
import { endUnbegunWorks } from './unbegunRuns.ts'

/** As many as the store looks up at once. */
const evidenceBatch = 128
/** A turn that has just ended still writes down what has become of its works. */
const settlingMs = 5 * 60_000

/** Ends the works that are done, or that nobody needs any more. */
export async function reconcileWorks(context: RecoveryContext, workspaceId: string) {
  const { store, registry } = context
  await settleCompletedEffects(context, await store.pendingWork(workspaceId, 'reconcile'))
  await registry.reconcileCompletedRoots(workspaceId, store)
  await endUnbegunWorks(context, (await store.pendingWork(workspaceId)).filter(canGoOn))
  const works = await store.pendingWork(workspaceId)
  const issues = works.length ? await store.issues(workspaceId) : []
  const recoveries = works.filter(({ checkpoint }) => checkpoint.recoveryTarget !== undefined)
  await endRecoveries(context, recoveries.filter(canGoOn), issues)
  await endNeedlessRoots(context, rootWorks(works), issues)
}

/** The changes of a run that has ended well are compared once more when that was not possible before. */
async function settleCompletedEffects(context: RecoveryContext, works: WorkRecord[]) {
  const { store, effects, waits } = context
  if (!effects) return
  for (const work of rootWorks(works)) {
    const run = await readEndedRun(store, work)
    if (!run || !localWorkVerified(run, work)) continue
    const { status, evidenceRevision } = await effects.reconcile(run, work.routineId)
    if (status === 'deferred') waits.end()
    const current = status === 'uncertain' ? await store.readSupervision('work', work.id) : null
    if (current?.state !== 'reconcile' || !localWorkVerified(run, current)) continue
    const dependencyKey = ownDependency(work)
    await recordFailure(context, {
      workId: work.id,
      revision: sha256Hex(JSON.stringify([work.id, work.generation, evidenceRevision])),
      dependencyKey,
      cause: 'uncertain-effects',
      shape: 'completion-bookkeeping',
      evidenceRevision,
    })
    if (await claimNotice(context, incidentId(work.workspaceId, dependencyKey))) {
      context.notify(run.occurrenceId)
    }
  }
}

async function endRecoveries(
  context: RecoveryContext,
  works: WorkRecord[],
  issues: RoutineIssue[],
) {
  const { store } = context
  const access = context.access.forManyWorks()
  const isForgotten = await forgottenTest(context, works, issues)
  for (let start = 0; start < works.length; start += evidenceBatch) {
    const batch = works.slice(start, start + evidenceBatch)
    const { entries } = await store.completionEvidenceBatch(batch.map(({ id }) => id))
    for (const work of batch) {
      const evidence = entries.find(({ workId }) => workId === work.id)?.evidence
      if (evidence) await completeWork(context, work, evidence.revision)
      else if (isObsolete(work, await access.inspect(work))) {
        await giveWorkUp(context, work, 'cancelled')
      } else if (isForgotten(work)) await giveWorkUp(context, work, 'superseded')
    }
  }
}

/**
 * A step that has failed as a whole, and then only for some targets when it was tried again, has a notice
 * for these alone. What was to recover the whole step would keep its incident open for ever.
 */
async function forgottenTest(
  { store, clock }: RecoveryContext,
  works: WorkRecord[],
  issues: RoutineIssue[],
) {
  const active = works[0] ? await store.activeOccurrences(works[0].workspaceId) : []
  const retried = new Set(active.flatMap(({ retry }) => retry?.supervision?.workIds ?? []))
  return ({ id, routineId, checkpoint, effectSummary, admittedAt }: WorkRecord) => {
    const { stepId, recoveryTarget: target, failureObservedAt } = checkpoint
    const failedAt = typeof failureObservedAt === 'string' ? failureObservedAt : admittedAt
    const isTold = issues.some(
      (issue) =>
        issue.routineId === routineId &&
        issue.stepId === stepId &&
        (typeof target === 'string' ? issue.targetIds.includes(target) : !issue.targetIds.length),
    )
    const isBusy = retried.has(id) || effectSummary.unsettled > 0
    return !isTold && !isBusy && hasSettled(failedAt, clock.now())
  }
}

/** Runs that have failed, once no notice tells of them: later work has made up for all of it. */
async function endNeedlessRoots(
  context: RecoveryContext,
  works: WorkRecord[],
  issues: RoutineIssue[],
) {
  const { store, clock, effects } = context
  const told = new Set(issues.flatMap(runsOf))
  for (const work of works) {
    const run = told.has(String(work.checkpoint.occurrenceId))
      ? undefined
      : await readEndedRun(store, work)
    if (!run || !hasSettled(run.completedAt, clock.now())) continue
    if (!canGoOn(work) || work.effectSummary.unsettled > 0) {
      // The notice names only the latest of the runs that have failed alike, and a crash may have cut
      // off what was settled for an earlier one.
      await effects?.reconcile(run, work.routineId)
      continue
    }
    const linked = await store.workForOccurrence(work.workspaceId, run.occurrenceId)
    const recoveries = linked.filter(
      ({ routineId, checkpoint }) =>
        routineId === work.routineId && checkpoint.recoveryTarget !== undefined,
    )
    const isRecovered =
      recoveries.length > 0 && recoveries.every(({ state }) => state === 'complete')
    const proof = recoveries.map(({ id, expectedRevisions }) => [id, expectedRevisions.completion])
    if (isRecovered) await completeWork(context, work, sha256Hex(JSON.stringify(proof)))
    else await giveWorkUp(context, work, 'superseded')
  }
}

/** The latest run of a notice, and of each target the first one, whose saved results its recovery uses. */
function runsOf({ occurrenceId, targetRecovery = {} }: RoutineIssue) {
  const ofTargets = Object.values(targetRecovery).flatMap(
    ({ occurrenceIds: [first = occurrenceId], sourceOccurrenceId }) => [first, sourceOccurrenceId],
  )
  return [occurrenceId, ...ofTargets]
}

function hasSettled(time: string | null, now: Date) {
  if (!time) return false
  return liesTooFarAhead(time, now) || now.getTime() - Date.parse(time) >= settlingMs
}
