import { jsonField } from '../database/columns.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'

/** How often a record was saved and replaced, as far as anything still tells. */
interface RecordCounts {
  revision: number
  generation: number
}

/**
 * The highest counts that the live database shows, on either side of each record. A restore must go
 * beyond them; and it must not fail on the very damage that it is to mend.
 */
export function latestCounts({ sql }: RoutineDatabase) {
  const numberOf = (value: string) =>
    `CASE WHEN typeof(${value}) = 'integer' THEN ${value} ELSE 0 END`
  const config = sql
    .prepare(
      `SELECT key, max(${numberOf('value')}) FROM (
          SELECT key, CASE WHEN json_valid(payload) THEN json_extract(payload, '$') END AS value
            FROM config
          UNION ALL SELECT id, CASE WHEN json_valid(text) THEN json_extract(text, '$') END FROM (
            SELECT id, ${jsonField('payload', 'record')} AS text FROM routine_record_committed
              WHERE kind = 'config'))
        WHERE key = 'revision' OR key LIKE 'generation:%' GROUP BY key`,
    )
    .raw()
    .all() as [string, number][]
  const values = new Map(config)
  const supervision = sql
    .prepare(
      `SELECT kind || ':' || id AS key, max(revision) AS revision,
          max(${numberOf('generation')}) AS generation FROM (
          SELECT kind, id, revision, ${jsonField('generation')} AS generation FROM supervision
          UNION ALL SELECT kind, id, revision, ${jsonField('generation')}
            FROM supervision_committed)
        GROUP BY kind, id`,
    )
    .all() as (RecordCounts & { key: string })[]
  const records = new Map(supervision.map((row) => [row.key, row]))
  return {
    revision: values.get('revision') ?? 0,
    generation: (workspaceId: string) => values.get(`generation:${workspaceId}`) ?? 0,
    of: (kind: 'work' | 'incident', id: string): RecordCounts =>
      records.get(`${kind}:${id}`) ?? { revision: -1, generation: 0 },
  }
}
export type LatestCounts = ReturnType<typeof latestCounts>
