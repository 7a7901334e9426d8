import {
  type RoutineOccurrence,
  routineOccurrenceSchema,
} from '../../shared/records/routineOccurrence.ts'
import { occurrenceTime } from '../../shared/routines/buildRoutineIssues.ts'
import { configColumns, runColumns } from './columns.ts'
import { parseConfigValue } from './configValues.ts'

export type RecordKind = 'run' | 'config'

/** A row by its columns, as it is read and as it is committed. */
export type Row = Record<string, unknown>

/** Where each kind of record lives. */
export const recordTables = {
  run: { table: 'runs', key: 'id', columns: runColumns },
  config: { table: 'config', key: 'key', columns: configColumns },
} as const

const integerColumns = new Set(['revision', 'result_time', 'hidden', 'excluded', 'hot'])

/** Columns to read: whole numbers as text, since JavaScript would round large ones. */
export function selectColumns(columns: readonly string[]) {
  return columns
    .map((name) => (integerColumns.has(name) ? `CAST(${name} AS TEXT) AS ${name}` : name))
    .join(', ')
}

/** A row as it was read, with those numbers back that JavaScript can hold. */
export function decodeRow(row: Row): Row {
  const decoded = { ...row }
  for (const name of integerColumns) {
    const text = decoded[name]
    if (typeof text !== 'string' || !/^-?\d+$/.test(text)) continue
    const value = Number(text)
    if (Number.isSafeInteger(value)) decoded[name] = value
  }
  return decoded
}

/** The text under which a row is committed: its columns in the order of the table. */
export function rowText(kind: RecordKind, row: Row) {
  const { columns } = recordTables[kind]
  return JSON.stringify(Object.fromEntries(columns.map((name) => [name, row[name] ?? null])))
}

/** The occurrence or the value that a row holds; throws when its columns tell something else. */
export function parseRow(kind: RecordKind, id: string, row: Row): unknown {
  if (typeof row.payload !== 'string') throw new TypeError('The row has no payload.')
  if (kind === 'config') {
    if (row.key !== id) throw new TypeError('The row has another key.')
    return parseConfigValue(id, row.payload)
  }
  const run = routineOccurrenceSchema.parse(JSON.parse(row.payload))
  const expected = columnsOf(run)
  const differs = Object.entries(expected).some(([name, value]) => row[name] !== value)
  const flags = [row.hidden, row.excluded, row.hot]
  if (run.occurrenceId !== id || differs || flags.some((flag) => flag !== 0 && flag !== 1)) {
    throw new TypeError('The columns of the run differ from its record.')
  }
  return run
}

/** What the columns of a run repeat of its record. */
export function columnsOf(run: RoutineOccurrence) {
  return {
    id: run.occurrenceId,
    workspace: run.workspaceId,
    state: run.state,
    scheduled: run.scheduledFor,
    result_time: Date.parse(occurrenceTime(run)),
    completed: run.completedAt,
    routine: run.routineIds.join(' '),
    // A text that was cut inside a character would come back from the file as another one.
    message: run.message.toLowerCase().toWellFormed(),
  }
}
