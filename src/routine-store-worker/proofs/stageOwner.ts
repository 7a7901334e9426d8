/*
 * Decides whether a turn may still save for its work, and finds the earlier works whose saved
 * values it may take over. The owner that a turn presents is compared with the stored work and
 * run, and the works that the run recovers are then checked against the recovery scope. The search
 * for donors starts from those same recovered works and follows each back to the run it came from.
 * Whether a donor's values really fit is left to the callers, which apply their own test to each
 * one.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { assertRecoveryScope } from '../../shared/node/supervision/recoveryScope.ts'
import { reusableStageOrigins } from '../../shared/node/supervision/stageReuse.ts'
import type { ExecutionOwner } from '../../shared/node/supervision/stageSnapshots.ts'
import type { StageOrigin } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { isLinked } from '../work/linkedWorks.ts'

/** The work that a turn saves something for, and its run. */
export interface OwnedStage {
  work: WorkRecord
  run: RoutineOccurrence
}

/** The work of a turn; throws when the turn has ended, or the work has changed since it was read. */
export function stageOwner(database: RoutineDatabase, owner: ExecutionOwner): OwnedStage {
  const work = database.supervision.read('work', owner.workId)
  const run = database.readTrackedRun(owner.occurrenceId)
  if (!work || !run || !isOwnedBy(owner, work, run)) {
    throw new ProductError('cancelled', 'Routine checkpoint admission has stopped.')
  }
  // Kept apart from the ownership check, so that a work that has merely changed is told as a
  // conflict and a turn that has ended as cancelled.
  if (work.revision !== owner.revision) {
    throw new ProductError('conflict', 'Routine checkpoint admission changed.')
  }
  assertRecoveryScope(work, run, recoveredWorks(database, { work, run }))
  return { work, run }
}

/** An earlier work from which a supervised retry may take over what it has saved. */
export interface Donor {
  work: WorkRecord
  source: RoutineOccurrence
  origin: StageOrigin
}

/**
 * Yields donors one at a time, in the order of the recovered works and then of their origins, so a
 * caller that stops early spares the remaining lookups. An origin counts only when its work is
 * linked to the source run.
 */
export function* findDonors(
  database: RoutineDatabase,
  stage: OwnedStage,
  kind: 'stage' | 'review',
): Generator<Donor> {
  const { workspaceId } = stage.work
  for (const recovered of recoveredWorks(database, stage)) {
    const { sourceOccurrenceId } = recovered.checkpoint
    if (typeof sourceOccurrenceId !== 'string') continue
    // The source run may be missing. The origins are still worked out then, but nothing is yielded
    // without it.
    const source = database.findTrackedRun(sourceOccurrenceId)
    for (const origin of reusableStageOrigins(stage.work, stage.run, source, [recovered], kind)) {
      if (!isLinked(database, workspaceId, sourceOccurrenceId, origin.workId)) continue
      const [work] = database.supervision.readMany('work', [origin.workId])
      if (work && source) yield { work, source, origin }
    }
  }
}

/** The works that a supervised retry recovers, in the order in which it names them. */
function recoveredWorks(database: RoutineDatabase, { work, run }: OwnedStage) {
  // A run that is no supervised retry names no works, so the list is empty and there are no
  // donors. Ids that are named but not linked to this run are dropped.
  const linked = (run.retry?.supervision?.workIds ?? []).filter((id) =>
    isLinked(database, work.workspaceId, run.occurrenceId, id),
  )
  return database.supervision.readMany('work', linked)
}

function isOwnedBy(owner: ExecutionOwner, work: WorkRecord, run: RoutineOccurrence) {
  const { checkpoint } = work
  // The turn has to agree with both the checkpoint and the run, and the work and the run each have
  // a generation of their own. A missing turn or run generation counts as 0, so a checkpoint
  // without a turn fits only an owner of turn 0.
  return (
    work.workspaceId === owner.workspaceId &&
    work.generation === owner.generation &&
    canGoOn(work) &&
    checkpoint.occurrenceId === owner.occurrenceId &&
    (checkpoint.dispatchTurn ?? 0) === owner.turn &&
    checkpoint.executionToken === owner.executionToken &&
    run.workspaceId === owner.workspaceId &&
    run.state === 'running' &&
    run.routineIds.includes(work.routineId) &&
    (run.generation ?? 0) === owner.runGeneration &&
    (run.dispatch?.turn ?? 0) === owner.turn
  )
}
