/*
 * Checks how failures of one kind merge into a single record, and for which failures an automatic
 * retry is considered useful.
 */
import { expect, test } from 'vitest'
import {
  isRetryableSourceFailure,
  mergeSourceFailures,
  type SourceFailure,
} from './sourceFailure.ts'

test('failures of one kind are summed, with the latest retry time and the last fingerprint', () => {
  const early = '2030-05-01T08:00:00.000Z'
  const late = '2030-05-01T09:00:00.000Z'
  const limit: SourceFailure = { stage: 'read', code: 'rate-limit', count: 1, httpStatus: 429 }
  // Has no `httpStatus`, which is part of the merge key, so it stays separate despite the same
  // stage and code.
  const other: SourceFailure = { stage: 'read', code: 'rate-limit', count: 5 }
  // The counts 1, 2 and 1 give 4. The last failure of that kind has no fingerprint, so neither
  // does the result.
  expect(
    mergeSourceFailures([
      { ...limit, retryNotBefore: late, fingerprint: 'a'.repeat(64) },
      other,
      { ...limit, count: 2, retryNotBefore: early, fingerprint: 'b'.repeat(64) },
      limit,
    ]),
  ).toEqual([{ ...limit, count: 4, retryNotBefore: late }, other])
})

test.each<[Omit<SourceFailure, 'count'>, boolean]>([
  [{ stage: 'storage', code: 'timeout' }, false],
  [{ stage: 'read', code: 'unknown' }, true],
  [{ stage: 'runtime', code: 'unknown' }, false],
  [{ stage: 'runtime', code: 'provider-stopped' }, true],
  [{ stage: 'read', code: 'timeout', issue: 'body-unavailable' }, false],
  [{ stage: 'read', code: 'authentication' }, false],
])('an automatic retry of %j may help: %s', (failure, isRetryable) => {
  expect(isRetryableSourceFailure({ ...failure, count: 1 })).toBe(isRetryable)
})
