import { offsetDateTimeSchema } from '../records/scalars.ts'

/** The latest date-time among the values, in UTC; whatever is no date-time is ignored. */
export function latestTimestamp(...values: unknown[]) {
  const instants = values.map(parseInstant).filter((instant) => instant !== undefined)
  return instants.length ? new Date(Math.max(...instants)).toISOString() : undefined
}

/** Milliseconds since 1970, when the value is a date-time that a record can hold in UTC. */
export function parseInstant(value: unknown) {
  const { success, data } = offsetDateTimeSchema.safeParse(value)
  const instant = success ? Date.parse(data) : Number.NaN
  return isRecordableInstant(instant) ? instant : undefined
}

const firstInstant = Date.parse('0000-01-01T00:00:00Z')
const lastInstant = Date.parse('9999-12-31T23:59:59.999Z')

/** Outside these bounds the ISO form has more than four digits for the year. */
export function isRecordableInstant(instant: number) {
  return instant >= firstInstant && instant <= lastInstant
}
