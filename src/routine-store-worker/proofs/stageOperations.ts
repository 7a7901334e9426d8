/*
 * Reads, writes and removes the values that a turn saves for its work, using one table for values
 * and one for removals. Every operation first has stageOwner confirm the turn. A read looks for a
 * removal, then for the work's own value, and last for one saved by works that a retry recovers,
 * which it copies to the work. Writing and removing each clear the key from the other table, so a
 * key is either saved or removed, not both.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { canReuseStageSnapshot } from '../../shared/node/supervision/stageReuse.ts'
import {
  type StageSnapshot,
  type StoredStageSnapshot,
  stageSnapshotKeySchema,
  stageSnapshotSchema,
} from '../../shared/node/supervision/stageSnapshots.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { findDonors, type OwnedStage, stageOwner } from './stageOwner.ts'
import { acceptStageRow, type StagePurpose, stageRow, stageStorageKey } from './stageRows.ts'

type Operations = Pick<
  RoutineStoreOperations,
  'readStageSnapshot' | 'writeStageSnapshot' | 'removeStageSnapshot'
>
type StageTable = 'stage_snapshots' | 'stage_snapshot_removals'

/** The values that a turn saves, so that no later turn of the work pays for them again. */
export function stageOperations(database: RoutineDatabase): Operations {
  return {
    readStageSnapshot(request) {
      const { owner, key, purpose = 'analysis' } = stageSnapshotKeySchema.parse(request)
      const stage = stageOwner(database, owner)
      const { work } = stage
      const storageKey = stageStorageKey(key, purpose)
      // The removal has to be looked up first: the search among recovered works further down knows
      // nothing of it and could bring the value back.
      const removal = findRow(database, 'stage_snapshot_removals', work, storageKey, purpose)
      if (removal?.value === '') return null
      const own = findRow(database, 'stage_snapshots', work, storageKey, purpose)
      if (own) return own.value

      const value = findDonated(database, stage, storageKey, purpose)
      if (value === null) return null
      // The row is built anew for this work, as its scope and digest cover the work's identity and
      // the lender's row would not be accepted under it.
      const row = stageRow(work, storageKey, value, purpose)
      database.transaction(() => saveRow(database, 'stage_snapshots', row), { isShown: false })
      return value
    },

    writeStageSnapshot(request) {
      const snapshot = stageSnapshotSchema.parse(request)
      const { owner, key, purpose = 'analysis', value } = snapshot
      database.transaction(() => {
        const { work } = stageOwner(database, owner)
        const row = stageRow(work, stageStorageKey(key, purpose), value, purpose)
        // Computed before the first write, so a continuation that doesn't match throws while both
        // tables are still untouched.
        const continued = withLocalContinuation(work, snapshot, row)
        // A removal left in place would hide the new value, because reads look at it first.
        removeRow(database, 'stage_snapshot_removals', row)
        saveRow(database, 'stage_snapshots', row)
        if (continued) database.supervision.save('work', continued)
      })
    },

    removeStageSnapshot(request) {
      const { owner, key, purpose = 'analysis' } = stageSnapshotKeySchema.parse(request)
      database.transaction(() => {
        const { work } = stageOwner(database, owner)
        // The removal is remembered, or a retry would take the value over once more.
        const removal = stageRow(work, stageStorageKey(key, purpose), '', purpose)
        // The removal has the same storage key as the value, so it serves both to delete the one
        // and to save the other.
        removeRow(database, 'stage_snapshots', removal)
        saveRow(database, 'stage_snapshot_removals', removal)
      })
    },
  }
}

/** What the works have saved that a retry recovers; nothing when they disagree. */
function findDonated(
  database: RoutineDatabase,
  stage: OwnedStage,
  key: string,
  purpose: StagePurpose,
) {
  // Null stands for nothing found yet. Two works that both saved "a" give "a"; if one saved "a"
  // and the other "b", the answer is null, as if neither had saved anything.
  let value: string | null = null
  for (const { work, source, origin } of findDonors(database, stage, 'stage')) {
    if (!canReuseStageSnapshot(stage.work, source, work, origin, purpose)) continue
    const row = findRow(database, 'stage_snapshots', work, key, purpose)
    if (!row) continue
    if (value !== null && value !== row.value) return null
    value = row.value
  }
  return value
}

/** The work with the news that its routine can go on without its AI provider. */
function withLocalContinuation(
  work: WorkRecord,
  { localContinuation, purpose }: StageSnapshot,
  { digest }: StoredStageSnapshot,
): WorkRecord | undefined {
  if (!localContinuation) return undefined
  if (purpose === 'acquisition' || work.routineId !== localContinuation) {
    throw new ProductError(
      'validation-failed',
      'Local continuation does not match its admitted routine.',
    )
  }
  // The token is the digest of the row being saved, which ties the hint to this value and its
  // scope.
  const localContinuationHint = { kind: localContinuation, token: digest }
  // The revision goes up with the checkpoint, so an owner that still names revision 7 gets a
  // conflict from stageOwner once the work is saved with 8.
  return {
    ...work,
    revision: work.revision + 1,
    checkpoint: { ...work.checkpoint, localContinuationHint },
  }
}

function findRow(
  { sql }: RoutineDatabase,
  table: StageTable,
  work: WorkRecord,
  key: string,
  purpose: StagePurpose,
) {
  // A row that is damaged, or whose scope no longer fits the work, counts as missing, so callers
  // go on as if nothing had been saved.
  const row = sql.prepare(`SELECT * FROM ${table} WHERE work_id = ? AND key = ?`).get(work.id, key)
  return row === undefined ? undefined : acceptStageRow(row, work, purpose)
}

function saveRow({ sql }: RoutineDatabase, table: StageTable, row: StoredStageSnapshot) {
  sql
    .prepare(
      `INSERT OR REPLACE INTO ${table} (workspace, work_id, key, scope, value, digest)
        VALUES (@workspace, @work_id, @key, @scope, @value, @digest)`,
    )
    .run(row)
}

function removeRow(
  { sql }: RoutineDatabase,
  table: StageTable,
  { work_id, key }: StoredStageSnapshot,
) {
  sql.prepare(`DELETE FROM ${table} WHERE work_id = ? AND key = ?`).run(work_id, key)
}
