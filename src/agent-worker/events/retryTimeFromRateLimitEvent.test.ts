/*
 * Checks the retry time read from rate limit messages against a fixed clock. A time is expected
 * only for a rejected limit that resets in the near future, and the later reset wins when extra
 * usage is rejected too.
 */
import { expect, test } from 'vitest'
import { retryTimeFromRateLimitEvent } from './retryTimeFromRateLimitEvent.ts'

const now = new Date('2030-05-01T08:00:00Z')
/**
 * `resetsAt` counts seconds, whereas `getTime()` gives milliseconds, hence the division.
 */
const inOneHour = now.getTime() / 1000 + 3600

test.each([
  [{ status: 'rejected', resetsAt: inOneHour }, '2030-05-01T09:00:00.000Z'],
  [
    {
      status: 'rejected',
      resetsAt: inOneHour,
      overageStatus: 'rejected',
      overageResetsAt: inOneHour + 3600,
    },
    '2030-05-01T10:00:00.000Z',
  ],
  [{ status: 'rejected', resetsAt: inOneHour, overageStatus: 'allowed_warning' }, undefined],
  [{ status: 'rejected', resetsAt: inOneHour - 7200 }, undefined],
  // Nobody means to be left alone for years.
  [{ status: 'rejected', resetsAt: 2e9 }, undefined],
  [{ status: 'rejected', resetsAt: 1e300 }, undefined],
  [{ status: 'allowed_warning', resetsAt: inOneHour }, undefined],
])('the limit %j allows another try at %s', (limit, time) => {
  const message = { type: 'rate_limit_event', rate_limit_info: limit }
  expect(retryTimeFromRateLimitEvent(message, now)).toBe(time)
})
