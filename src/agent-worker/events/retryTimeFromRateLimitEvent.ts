import { asMap } from '../../shared/asMap.ts'
import { isRetryTime } from '../../shared/errors/isRetryTime.ts'

/** When the account may be used again, from a message that says it has reached its limit. */
export function retryTimeFromRateLimitEvent(message: unknown, now = new Date()) {
  const { type, rate_limit_info } = asMap(message) ?? {}
  const limit = asMap(rate_limit_info)
  if (type !== 'rate_limit_event' || limit?.status !== 'rejected') return undefined

  // The account's paid extra usage still answers.
  if (limit.overageStatus === 'allowed' || limit.overageStatus === 'allowed_warning') {
    return undefined
  }

  const resets = [
    limit.resetsAt,
    limit.overageStatus === 'rejected' ? limit.overageResetsAt : undefined,
  ]
    .map((seconds) => (typeof seconds === 'number' ? seconds * 1000 : Number.NaN))
    .filter((instant) => isRetryTime(instant, now))
  return resets.length ? new Date(Math.max(...resets)).toISOString() : undefined
}
