import { ActiveRoutineStates } from '../../shared/records/routines.ts'

/** The columns of a run beside its id and payload, by which runs are found. */
export const indexedRunColumns = [
  'workspace',
  'state',
  'scheduled',
  'result_time',
  'completed',
  'routine',
  'message',
  'hidden',
  'excluded',
  'hot',
] as const

export const runColumns = ['id', ...indexedRunColumns, 'payload'] as const
export const configColumns = ['key', 'payload'] as const

/**
 * A field of a JSON column. An index computes it for every row that is written: without the test,
 * one garbled text could not even be replaced.
 */
export function jsonField(path: string, column = 'payload') {
  return `CASE WHEN json_valid(${column}) THEN json_extract(${column}, '$.${path}') END`
}

/** A column of a run as it was committed, or its copy beside where the record can't be read. */
export function committedColumn(name: (typeof indexedRunColumns)[number]) {
  return `CASE WHEN json_valid(record) THEN json_extract(record, '$.${name}') ELSE ${name} END`
}

/** When the last failure of an episode was. */
export const lastFailureAt = jsonField('failures[#-1].at')

/** A condition: the run has not ended. */
export const isActive = `state IN (${ActiveRoutineStates.map((state) => `'${state}'`).join(', ')})`

/** A condition: the work of this row will never go on. */
export const isEnded = (payload: string) =>
  `${jsonField('state', payload)} IN ('complete', 'cancelled', 'superseded')`
