/*
 * Runs `extractRetryNotBefore` against a fixed clock, so that expected times can be written as
 * seconds after `now`. The table covers the accepted forms, nesting, a cycle and values that are
 * refused.
 */
import { expect, test } from 'vitest'
import { extractRetryNotBefore } from './extractRetryNotBefore.ts'

const now = new Date('2030-05-01T08:00:00Z')
const after = (seconds: number) => new Date(now.getTime() + seconds * 1000).toISOString()
const retryAfter = (value: unknown) => ({ headers: { 'Retry-After': value } })
/**
 * `nested(3)` puts the value on the deepest level that is still visited; `nested(4)` puts it one
 * level further, where it is not found.
 */
const nested = (depth: number): object =>
  depth === 0 ? { retryAfterMs: 60_000 } : { cause: nested(depth - 1) }
/**
 * Its cause is the object itself, so the walk ends only because visited objects are remembered.
 */
const cyclic = { retryAfterMs: 1000, cause: {} }
cyclic.cause = cyclic
/**
 * These 128 entries use up the header limit, so a 'retry-after' added as the 129th is not looked
 * at.
 */
const manyHeaders = Array.from({ length: 128 }, (_, index) => [`x-${index}`, ''])

test.each<[string, unknown, string | undefined]>([
  ['seconds', retryAfter(' 120 '), after(120)],
  ['a date', retryAfter('Wed, 01 May 2030 09:00:00 GMT'), after(3600)],
  ['a lookup of headers', { headers: new Headers({ 'retry-after': '5' }) }, after(5)],
  ['a time with an offset', { retryNotBefore: '2030-05-01T11:00:00+02:00' }, after(3600)],
  ['the later of two', { retryAfterMs: 1000, response: retryAfter('9') }, after(9)],
  ['the third cause', nested(3), after(60)],
  ['a cause too deep', nested(4), undefined],
  ['a cycle', cyclic, after(1)],
  ['now', { retryAfterMs: 0, ...retryAfter('0') }, undefined],
  ['the past', { retryNotBefore: '2030-05-01T07:59:59Z' }, undefined],
  ['years ahead', { retryNotBefore: '2058-01-01T00:00:00Z', ...retryAfter('99999999') }, undefined],
  ['past the year 9999', { retryAfterMs: 1e15, ...retryAfter('999999999999') }, undefined],
  ['a text too long', retryAfter('120'.padEnd(129)), undefined],
  [
    'a header too far',
    { headers: Object.fromEntries([...manyHeaders, ['retry-after', '5']]) },
    undefined,
  ],
  ['no object', 'retry-after: 5', undefined],
])('retry time from %s', (_name, failure, expected) => {
  expect(extractRetryNotBefore(failure, now)).toBe(expected)
})
