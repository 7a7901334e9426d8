import type * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { provenText } from './provenText.ts'
import type { RoutineDatabase } from './RoutineDatabase.ts'
import type { Row } from './recordRows.ts'

/**
 * A table whose rows hold their record twice with a digest, so that one damaged text does no harm.
 * The other columns repeat what the record is found by.
 */
export interface EvidenceTable<Evidence> {
  name: string
  schema: z.ZodType<Evidence>
  columnsOf(evidence: Evidence): Row
  /** What a reader is told when neither text can be proven. */
  unavailable: string
}

export function readEvidence<Evidence>(table: EvidenceTable<Evidence>, row: Row): Evidence {
  const evidence = acceptEvidence(table, row)
  if (evidence === undefined) throw evidenceUnavailable(table)
  return evidence
}

/** Nothing when neither text can be proven. */
export function acceptEvidence<Evidence>(table: EvidenceTable<Evidence>, row: Row) {
  const text = provenText(row.payload, row.copy, row.digest)
  const { data } = table.schema.safeParse(text && parseJson(text))
  const columns = data === undefined ? [] : Object.entries(table.columnsOf(data))
  return columns.every(([name, value]) => row[name] === value) ? data : undefined
}

/** All columns of the row that holds a record. */
export function evidenceRow<Evidence>(table: EvidenceTable<Evidence>, evidence: Evidence): Row {
  const record = table.schema.parse(evidence)
  const payload = JSON.stringify(record)
  return { ...table.columnsOf(record), payload, copy: payload, digest: sha256Hex(payload) }
}

/** `onConflict` tells what becomes of a row that is there already. */
export function saveEvidence<Evidence>(
  { sql }: RoutineDatabase,
  table: EvidenceTable<Evidence>,
  evidence: Evidence,
  onConflict = '',
) {
  const row = evidenceRow(table, evidence)
  const names = Object.keys(row)
  sql
    .prepare(
      `INSERT INTO ${table.name} (${names.join(', ')})
        VALUES (${names.map((name) => `@${name}`).join(', ')}) ${onConflict}`,
    )
    .run(row)
}

export function evidenceUnavailable({ unavailable }: { unavailable: string }) {
  return new ProductError('uncertain-outcome', unavailable)
}
