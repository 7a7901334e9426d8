/*
 * Turns an assessed failure into a waiting work record and commits it under the id that the caller
 * chose. If the run already had a root work for the same routine, the new record carries over its
 * origin, local attempts and AI plans, so that a recovery doesn't begin with fresh counts. The
 * account comes from that root or else from the problem itself.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  hasManualIntervention,
  type RecoveryEpisode,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import { type WorkRecord, workRecordSchema } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { episodeOf } from '../recovery/RecoveryBooks.ts'
import { rootWorks } from '../turn/runWorks.ts'
import type { Assessment } from './assessFailure.ts'
import type { Failure } from './findFailure.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

/** Begins the recovery of a failed target, or of a whole step. Nothing when somebody else was first. */
export async function admitRecoveryWork(
  context: RecoveryContext,
  id: string,
  failure: Failure,
  { cause, problem }: Assessment,
  works: WorkRecord[],
) {
  const { store, clock, buildVersion } = context
  const { issue, target, run, firstSeenAt } = failure
  const { workspaceId, routineId, stepId } = issue
  const profile = run.requestedProfile ?? run.effectiveProfile
  const root = rootWorks(works).find((work) => work.routineId === routineId)
  const episode = root ? await episodeOf(context, root) : null
  const now = clock.now().toISOString()
  // The hash depends on the order of these parts as well as on their values. A null target stands
  // for the whole step and so gives another scope than any single target.
  const scope = [accessScopeKey(run), run.historyRange, stepId, target]
  const linkedInAccount = root?.expectedRevisions.linkedInAccount
  const work = workRecordSchema.parse({
    id,
    workspaceId,
    routineId,
    providerId: profile?.providerId ?? 'workspace',
    accountKey: linkedInAccount || accountOf(problem),
    sourceScope: sha256Hex(JSON.stringify(scope)),
    generation: run.generation ?? 0,
    revision: 0,
    stage: 'acquisition',
    checkpoint: {
      recoveryTarget: target,
      stepId,
      issueId: issue.id,
      firstSeen: firstSeenAt,
      sourceOccurrenceId: run.occurrenceId,
      ...(root && originOf(root, episode, failure)),
    },
    expectedRevisions: {
      ...(linkedInAccount !== undefined && { linkedInAccount }),
      runtimeConnection: profile?.connectionId ?? '',
      runtimeAccount: profile?.accountScope ?? '',
      policy: run.policyVersion,
      build: buildVersion,
    },
    effect: cause === 'uncertain-effects' ? 'reversible-local' : 'read-only',
    state: 'waiting',
    admittedAt: now,
    nextEligibleAt: now,
    deadlineAt: null,
  })
  // Expecting null as the revision means that no work may exist under this id yet. When the commit
  // is refused, the caller gets undefined and not the record built here.
  const isAdmitted = await store.commitSupervision({
    work,
    expectedRevisions: { [`work:${id}`]: null },
  })
  return isAdmitted ? work : undefined
}

/** What a recovery takes over from the work that has failed. */
function originOf(root: WorkRecord, episode: RecoveryEpisode | null, failure: Failure) {
  const origin = { workId: root.id, generation: root.generation }
  // Without a measured identity, work and generation stand in for it: work w7 in generation 2
  // gives "w7:2".
  const identity = episode?.measurement?.identity ?? `${root.id}:${root.generation}`
  const { target, firstSeenAt } = failure
  return {
    stageOrigin: origin,
    reviewOrigin: origin,
    reliabilityOrigin: origin,
    reliabilityParentIdentity: identity,
    inheritedLocalAttempts: episode?.localAttempts ?? 0,
    inheritedAIPlans: episode?.aiPlanReservations ?? {},
    manualIntervention: hasManualIntervention(root, episode, target, firstSeenAt),
  }
}

/** The one external account that a problem is about. */
function accountOf({ sourceAccess, diagnostics = [], deferredFrom }: RoutineProblem) {
  // Diagnostics count only if they agree. Accounts a and a give a, while a and b give none, and so
  // do a and a diagnostic without an account. The account of sourceAccess goes before them, that
  // of deferredFrom after.
  const accountIds = new Set(diagnostics.map(({ accountId }) => accountId))
  const [only] = accountIds.size === 1 ? accountIds : []
  return sourceAccess?.accountId ?? only ?? deferredFrom?.accountId ?? null
}
