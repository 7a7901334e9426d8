/*
 * Looks for ids in the live rows and their copies, then reads the records through the supervision
 * store.
 */
import type {
  SupervisionKind,
  SupervisionRecords,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import { jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** The records that wait for a dependency; those that can't be proven are left out. */
export function listByDependency<Kind extends SupervisionKind>(
  database: RoutineDatabase,
  kind: Kind,
  dependencyKey: string,
): SupervisionRecords[Kind][] {
  const condition = `WHERE kind = ? AND ${jsonField('dependencyKey')} = ?`
  // UNION gives an id that is in both tables only once.
  const ids = database.sql
    .prepare(
      `SELECT id FROM supervision ${condition} UNION SELECT id FROM supervision_committed ${condition}`,
    )
    .pluck()
    .all(kind, dependencyKey, kind, dependencyKey) as string[]
  // Either side may have matched, so the key is checked again on the record that was read.
  return database.supervision
    .readMany(kind, ids)
    .filter((record) => 'dependencyKey' in record && record.dependencyKey === dependencyKey)
}
