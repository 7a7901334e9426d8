/*
 * Searches a failure of unknown shape, and the objects nested under a few known keys, for times
 * before which it should not be tried again. `visit` walks down and hands candidates in epoch
 * milliseconds to `accept`, which keeps those that `isRetryTime` admits. The latest one is
 * returned as ISO text, or undefined when none is left.
 */
import { isRetryTime } from './isRetryTime.ts'
import { latestTimestamp, parseInstant } from './latestTimestamp.ts'

const maximumDepth = 3
const maximumHeaders = 128
const maximumHeaderLength = 128

type Members = Record<string, unknown>

/** The latest time, still ahead, before which a failure or its causes ask not to try again. */
export function extractRetryNotBefore(failure: unknown, now = new Date()) {
  const found: string[] = []
  const visited = new Set<unknown>()

  const accept = (instant: number | undefined) => {
    // The check must precede `toISOString`, which throws on an invalid date: NaN from an
    // unreadable header and huge numbers both fail it.
    if (instant !== undefined && isRetryTime(instant, now)) {
      found.push(new Date(instant).toISOString())
    }
  }

  const visit = (value: unknown, depth: number) => {
    if (!isObject(value) || depth > maximumDepth || visited.has(value)) return
    visited.add(value)
    try {
      accept(parseInstant(value.retryNotBefore))
      const { retryAfterMs } = value
      if (typeof retryAfterMs === 'number' && retryAfterMs >= 0) {
        accept(now.getTime() + retryAfterMs)
      }
      accept(retryAfterInstant(value.headers, now))
      for (const key of ['response', 'cause', 'error', 'detail', 'failure']) {
        visit(value[key], depth + 1)
      }
    } catch {
      // Failures come from anywhere: one whose members cannot be read has no retry time to offer.
    }
  }

  visit(failure, 0)
  return latestTimestamp(...found)
}

function retryAfterInstant(headers: unknown, now: Date) {
  const header = isObject(headers) ? retryAfterHeader(headers) : undefined
  if (typeof header !== 'string' || header.length > maximumHeaderLength) return undefined
  const text = header.trim()
  // '120' means 120,000 milliseconds after `now`; a date such as 'Wed, 01 May 2030 09:00:00 GMT'
  // is absolute and takes the next line.
  if (/^\d+$/.test(text)) return now.getTime() + Number(text) * 1000
  return /^[A-Za-z]{3,9}[, ]/.test(text) ? Date.parse(text) : undefined
}

function retryAfterHeader(headers: Members) {
  // A `Headers` object doesn't show its headers to `Object.entries`, so it has to be asked through
  // `get`.
  if (typeof headers.get === 'function') return headers.get('retry-after')
  return Object.entries(headers)
    .slice(0, maximumHeaders)
    .find(([name]) => name.toLowerCase() === 'retry-after')?.[1]
}

function isObject(value: unknown): value is Members {
  return typeof value === 'object' && value !== null
}
