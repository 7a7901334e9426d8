import { compareTexts } from '../../shared/compareTexts.ts'
import type {
  SupervisionKind,
  SupervisionRecords,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import { jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** Fields by their paths, each with the value or the values that it may have. */
type FieldValues = Record<string, string | readonly string[]>

/**
 * The records of a kind whose fields have the given values; those that can't be proven are left out.
 * Both the live rows and their copies are searched, since either may be lost or damaged.
 */
export function findRecords<Kind extends SupervisionKind>(
  database: RoutineDatabase,
  kind: Kind,
  fields: FieldValues,
): SupervisionRecords[Kind][] {
  const condition = Object.entries(fields)
    .map(([path, value]) => `${jsonField(path)} ${isOneOf(value)}`)
    .join(' AND ')
  const values = Object.values(fields).flat()
  // With a plain UNION, SQLite would go through all ids in order, so as to join the two sides.
  const found = database.sql
    .prepare(
      `SELECT id FROM supervision WHERE kind = ? AND ${condition}
        UNION ALL SELECT id FROM supervision_committed WHERE kind = ? AND ${condition}`,
    )
    .pluck()
    .all(kind, ...values, kind, ...values) as string[]
  const ids = [...new Set(found)].sort(compareTexts)
  return database.supervision.readMany(kind, ids).filter((record) => hasValues(record, fields))
}

function isOneOf(value: string | readonly string[]) {
  return typeof value === 'string' ? '= ?' : `IN (${value.map(() => '?').join(', ')})`
}

function hasValues(record: object, fields: FieldValues) {
  return Object.entries(fields).every(([path, value]) => {
    const found = path
      .split('.')
      .reduce<unknown>((part, name) => (part as Record<string, unknown>)?.[name], record)
    return [value].flat().some((one) => one === found)
  })
}
