import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type CalendarRange, calendarRangeSchema } from '../../shared/records/calendar.ts'
import { accountTargetKey, accountTargetRange } from '../../shared/routines/calendarTargets.ts'

const begin = 'calendar-account:'

/** By which routines name the refresh of one account and range. */
export function calendarAccountTarget({ from, to }: CalendarRange, accountId: string) {
  return `${begin}${from}:${to}:${sha256Hex(accountId)}`
}

export function isAccountTarget(targetId: string) {
  return targetId.startsWith(begin)
}

/** The range of such a target, and the digest of its account's id. */
export function parseAccountTarget(targetId: string) {
  const [from, to] = accountTargetRange(targetId) ?? []
  const key = accountTargetKey(targetId)
  if (!key) throw new ProductError('validation-failed', 'Invalid calendar retry target.')
  return { key, range: parseRange({ from, to }) }
}

/** Fails with the words for the user. */
export function parseRange(range: unknown): CalendarRange {
  const { data, error } = calendarRangeSchema.safeParse(range)
  if (data) return data
  const message = 'Choose a calendar range of at most 62 days.'
  throw new ProductError('validation-failed', message, {}, { cause: error })
}
