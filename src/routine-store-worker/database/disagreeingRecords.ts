import { indexedRunColumns } from './columns.ts'
import { type RecordKind, recordTables } from './recordRows.ts'

/**
 * Asks for every record whose row, copy and version don't belong together, or that is fenced. Two texts
 * that agree prove each other, so that no digest is needed: that would take as long again as reading.
 */
export const disagreeingRecords = `
  ${differing('run', indexedRunColumns)} UNION ${differing('config')}
  UNION SELECT kind, id FROM quarantine JOIN routine_record_versions USING (kind, id)`

function differing(kind: RecordKind, copied: readonly string[] = []) {
  const { table, key, columns } = recordTables[kind]
  // As `rowText` writes it.
  const text = `json_object(${columns.map((name) => `'${name}', live.${name}`).join(', ')})`
  const differences = [
    'copy.revision IS NOT version.revision',
    `copy.record IS NOT ${text}`,
    ...copied.map((name) => `copy.${name} IS NOT live.${name}`),
  ]
  return `SELECT version.kind, version.id FROM routine_record_versions AS version
    LEFT JOIN routine_record_committed AS copy USING (kind, id)
    LEFT JOIN ${table} AS live ON live.${key} = version.id
    WHERE version.kind = '${kind}' AND (${differences.join(' OR ')})`
}
