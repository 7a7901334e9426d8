import { indexedRunColumns, jsonField } from './columns.ts'
import { recordTables } from './recordRows.ts'

const differs = (table: string, columns: readonly string[], copied: readonly string[]) =>
  [
    ...columns.map((name) => `${jsonField(name, 'copy.record')} IS NOT ${table}.${name}`),
    ...copied.map((name) => `copy.${name} IS NOT ${table}.${name}`),
  ].join(' OR ')

/** Asks for every record whose row, copy and version don't belong together, or that is fenced. */
export const disagreeingRecords = `
  SELECT version.kind, version.id FROM routine_record_versions AS version
    LEFT JOIN routine_record_committed AS copy USING (kind, id)
    LEFT JOIN runs ON version.kind = 'run' AND runs.id = version.id
    LEFT JOIN config ON version.kind = 'config' AND config.key = version.id
  WHERE copy.revision IS NOT version.revision
    OR routine_state_digest(copy.record) IS NOT copy.digest
    OR EXISTS (SELECT 1 FROM quarantine WHERE kind = version.kind AND id = version.id)
    OR CASE version.kind
      WHEN 'run' THEN ${differs('runs', recordTables.run.columns, indexedRunColumns)}
      ELSE ${differs('config', recordTables.config.columns, [])} END`
