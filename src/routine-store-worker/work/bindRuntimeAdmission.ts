/*
 * Ties a running turn and its works to one account, in a single transaction. The request must
 * first match the run's current turn and name exactly its works; then a run that is already bound
 * is merely compared, while an unbound one must have works that have not begun. For a supervised
 * retry, the source run is examined too and goes into the binding. The same binding is then
 * written to the works and the run, which lets a repeated request be recognized later.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import {
  assertRecoveryScope,
  coversRecovery,
  isRecoverable,
} from '../../shared/node/supervision/recoveryScope.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  type RuntimeAdmissionBinding,
  type RuntimeBinding,
  runtimeAdmissionBindingSchema,
  runtimeBindingSchema,
} from '../../shared/records/runProfiles.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { saveOccurrence } from '../runs/saveOccurrence.ts'
import { isRootOf, linkedWorks, rootWorks } from './linkedWorks.ts'
import { acquisitionScopesOf } from './workGuards.ts'

/**
 * Binds a run and all its works to the AI account that was found for them, before they read anything.
 * Asked again with the same account, it changes nothing.
 */
export function bindRuntimeAdmission(
  database: RoutineDatabase,
  admission: RuntimeAdmissionBinding,
): RoutineOccurrence {
  const request = runtimeAdmissionBindingSchema.parse(admission)
  const { workspaceId, occurrenceId, profile, observedAt } = request
  // The callback answers whether it has written anything, so the run is handed out through this
  // variable.
  let bound: RoutineOccurrence | undefined
  database.transaction(() => {
    database.bindWorkspace(workspaceId)
    const run = database.readTrackedRun(occurrenceId)
    if (!run || !isTurnOf(database, run, request)) throw notOwned()
    const works = ownedWorks(database, run, request)
    // This comes before the revisions are compared: binding raises them by one, so a repeated
    // request with its old revisions would otherwise be refused as changed.
    if (run.runtimeBinding) {
      if (!isBoundAs(run.runtimeBinding, works, request)) throw changed()
      bound = run
      return false
    }

    const source = recoverySource(database, run, works)
    const selection = run.requestedProfile
    // The selection is what the run asked for before; saving the run below replaces its requested
    // profile with the one that names the account.
    const binding = runtimeBindingSchema.parse({
      selection,
      profile,
      observedAt,
      ...(source && { recoverySource: source }),
    })
    // ownedWorks has compared generations, not revisions. A work named at revision 0 that is
    // stored at 1 was changed in between.
    const revisions = new Map(request.owners.map(({ id, revision }) => [id, revision]))
    if (works.some(({ id, revision }) => revisions.get(id) !== revision)) throw changed()
    // The pending mark is asked of the run's own roots; a recovered work may lack it, but must not
    // have begun or be bound either.
    const isUnbound = works.every(
      (work) =>
        usesRunProfile(work, binding.selection) &&
        hasNotBegun(work) &&
        work.checkpoint.runtimeBinding === undefined &&
        (!isRootOf(run, work) || work.checkpoint.runtimePreparation === 'pending'),
    )
    if (!isUnbound) throw notOwned()

    for (const work of works) database.supervision.save('work', boundWork(work, binding))
    bound = { ...run, requestedProfile: binding.profile, runtimeBinding: binding }
    saveOccurrence(database, bound, { bindsRuntime: true })
    return true
  })
  if (bound) return bound
  throw new ProductError('uncertain-outcome', 'Runtime identity did not finish saving.')
}

function isTurnOf(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  { workspaceId, generation, turn }: RuntimeAdmissionBinding,
) {
  // Generation and turn count as 0 where they are missing. The workspace's own generation is
  // compared as well: once it has moved from 2 to 3, a run of generation 2 can no longer be bound.
  return (
    run.workspaceId === workspaceId &&
    run.state === 'running' &&
    run.requestedProfile !== null &&
    (run.generation ?? 0) === generation &&
    (run.dispatch?.turn ?? 0) === turn &&
    (database.config(`generation:${workspaceId}`) ?? 0) === generation
  )
}

/** One work for each routine of the run and those that it recovers: exactly what the turn has named. */
function ownedWorks(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  { generation, turn, executionToken, owners }: RuntimeAdmissionBinding,
) {
  const { workspaceId, occurrenceId, routineIds, retry } = run
  // Without a supervised retry this is empty, and the roots are all that the turn owns.
  const recoveredIds = retry?.supervision?.workIds ?? []
  const linked = linkedWorks(database, workspaceId, occurrenceId)
  const roots = linked.filter((work) => isRootOf(run, work))
  const recovered = linked.filter(({ id }) => recoveredIds.includes(id))
  const works = [...roots, ...recovered]
  const generations = new Map(owners.map((owner) => [owner.id, owner.generation]))
  // Equal counts together with full coverage give each routine one root: for routines a and b, two
  // roots of a fail, as b has none. Token and turn are asked of the roots alone, since a recovered
  // work may come from an earlier turn.
  const isOwned =
    roots.length === routineIds.length &&
    routineIds.every((routineId) => roots.some((root) => root.routineId === routineId)) &&
    recovered.length === recoveredIds.length &&
    works.length === owners.length &&
    works.every(
      (work) =>
        generations.get(work.id) === work.generation &&
        routineIds.includes(work.routineId) &&
        canGoOn(work),
    ) &&
    roots.every(
      ({ state, checkpoint, ...root }) =>
        state === 'active' &&
        root.generation === generation &&
        checkpoint.executionToken === executionToken &&
        (checkpoint.dispatchTurn ?? 0) === turn,
    )
  if (!isOwned) throw notOwned()
  for (const root of roots) assertRecoveryScope(root, run, recovered)
  return works
}

function isBoundAs(
  binding: RuntimeBinding,
  works: WorkRecord[],
  { profile, observedAt }: RuntimeAdmissionBinding,
) {
  // The time of observation must match too, so the same account observed at another time is not a
  // repeat.
  return (
    isSameJson(binding.profile, profile) &&
    binding.observedAt === observedAt &&
    works.every(
      (work) =>
        usesRunProfile(work, profile) &&
        isSameJson(work.checkpoint.runtimeBinding, binding) &&
        work.checkpoint.runtimePreparation === 'bound',
    )
  )
}

/**
 * Where a retry comes from whose failed run never got as far as an AI account: later runs tell by it
 * that both are the same work.
 */
function recoverySource(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  works: WorkRecord[],
): RuntimeBinding['recoverySource'] {
  const { retry, workspaceId, requestedProfile } = run
  // A run that is no supervised retry gets a binding without a recovery source.
  if (!retry?.supervision || !requestedProfile) return undefined
  const { workIds } = retry.supervision
  const recovered = works.filter(({ id }) => workIds.includes(id))
  const source = database.readTrackedRun(retry.sourceOccurrenceId)
  const scope = accessScopeKey(run)
  // A missing source fails at the first comparison. A source that was bound, or whose profile
  // names an account, is refused as well, not just left out of the binding.
  const isOfSource =
    source?.workspaceId === workspaceId &&
    isRecoverable(source) &&
    !source.runtimeBinding &&
    !source.requestedProfile?.accountScope &&
    accessScopeKey(source) === scope &&
    recovered.every(
      (work) =>
        work.checkpoint.sourceOccurrenceId === source.occurrenceId &&
        source.routineIds.includes(work.routineId) &&
        coversRecovery(retry, work),
    )
  if (!isOfSource) throw notOwned()

  // Several recovered works may share a routine: works for a, a and b need exactly two roots in
  // the source run, one for a and one for b.
  const routineIds = new Set(recovered.map(({ routineId }) => routineId))
  const roots = rootWorks(database, source).filter(({ routineId }) => routineIds.has(routineId))
  if (
    roots.length !== routineIds.size ||
    new Set(roots.map(({ routineId }) => routineId)).size !== routineIds.size
  ) {
    throw new ProductError(
      'uncertain-outcome',
      'The original runtime preparation evidence is unavailable.',
    )
  }
  // The source run had no account, so its roots are compared with the selection alone.
  const { accountScope: _, ...unbound } = requestedProfile
  const isUnprepared = roots.every(
    (root) =>
      canGoOn(root) &&
      usesRunProfile(root, unbound) &&
      root.checkpoint.runtimePreparation === 'pending' &&
      hasNotBegun(root),
  )
  if (!isUnprepared) throw notOwned()
  return {
    occurrenceId: source.occurrenceId,
    scope,
    workIds,
    roots: roots.map(({ id, generation }) => ({ id, generation })),
  }
}

/**
 * Work has begun once it has left acquisition, counts an effect or holds an acquisition scope;
 * from then on it can no longer be bound.
 */
function hasNotBegun({ stage, effectSummary, checkpoint }: WorkRecord) {
  return (
    stage === 'acquisition' &&
    effectSummary.count === 0 &&
    Object.keys(acquisitionScopesOf(checkpoint)).length === 0
  )
}

/**
 * The whole binding goes into the checkpoint, where isBoundAs compares it with that of the run
 * when the request is repeated.
 */
function boundWork(work: WorkRecord, runtimeBinding: RuntimeBinding): WorkRecord {
  const runtimeAccount = runtimeBinding.profile.accountScope
  return {
    ...work,
    revision: work.revision + 1,
    expectedRevisions: { ...work.expectedRevisions, runtimeAccount },
    checkpoint: { ...work.checkpoint, runtimePreparation: 'bound', runtimeBinding },
  }
}

function notOwned() {
  return new ProductError('cancelled', 'Runtime preparation no longer owns this work.')
}

function changed() {
  return new ProductError('conflict', 'Runtime preparation changed before its identity was saved.')
}
