/*
 * Pins down the edge cases of the content pulse helpers: which custom thresholds are accepted, how
 * a post's age follows the time zone, the median of odd and even lists, and which observation
 * counts as latest.
 */
import { expect, test } from 'vitest'
import {
  latestPostObservation,
  medianValue,
  type PulseObservation,
  postAgeDays,
} from './contentPulse.ts'
import { contentPulsePreferencesSchema } from './contentPulsePreferences.ts'

test.each([
  { settings: {}, valid: true },
  { settings: { thresholds: [5, 5, 1] }, valid: true },
  { settings: { comparison: 'custom', thresholds: [100, 200, 500] }, valid: true },
  { settings: { comparison: 'custom', thresholds: [100, 100, 500] }, valid: false },
  { settings: { comparison: 'custom' }, valid: false },
])('custom bands need increasing thresholds: %o', ({ settings, valid }) => {
  // `error` is undefined after a successful parse, so the optional chain gives undefined, which
  // the valid rows expect.
  const { error } = contentPulsePreferencesSchema.safeParse(settings)
  expect(error?.issues.map(({ path, message }) => [path, message])).toEqual(
    valid
      ? undefined
      : [[['thresholds'], 'Enter three increasing positive impression thresholds.']],
  )
})

test('a post ages by the days of the user', () => {
  const age = (publishedAt: string | null, publishedDate: string | null, timeZone: string) =>
    postAgeDays({ publishedAt, publishedDate }, '2030-05-08T12:00:00Z', timeZone)
  // 23:30 UTC is already 01:30 on 2 May in Berlin, so the instant outranks the stored date and the
  // age is 6, not 7.
  expect(age('2030-05-01T23:30:00Z', '2030-05-01', 'Europe/Berlin')).toBe(6)
  expect(age('2030-05-01T23:30:00Z', '2030-05-01', 'UTC')).toBe(7)
  expect(age(null, '2030-03-08', 'Europe/Berlin')).toBe(61)
  expect(age(null, null, 'Europe/Berlin')).toBeNull()
})

// Sorting must be numeric: 1, 2, 4, 10 gives (2 + 4) / 2 = 3, while text order would put 10 second
// and give 6.
test.each([
  { numbers: [], median: null },
  { numbers: [5, 1, 3], median: 3 },
  { numbers: [4, 1, 10, 2], median: 3 },
])('the median of $numbers is $median', ({ numbers, median }) => {
  expect(medianValue(numbers)).toBe(median)
})

test('finds the latest observation of a post, also up to a time', () => {
  const makeObservation = (postId: string, observedAt: string): PulseObservation => ({
    impressions: null,
    comments: null,
    reactions: null,
    reposts: null,
    operationId: `${observedAt}:${postId}`,
    postId,
    observedAt,
    band: null,
    previousBand: null,
  })
  // 09:00+02:00 is 07:00 UTC, so comparing the strings would pick the wrong entry.
  const observations = [
    makeObservation('post', '2030-05-03T09:00:00+02:00'),
    makeObservation('post', '2030-05-03T08:00:00Z'),
    makeObservation('post', '2030-05-02T08:00:00Z'),
    makeObservation('other', '2030-05-04T08:00:00Z'),
  ]
  const latest = (through?: string) =>
    latestPostObservation({ observations }, 'post', through)?.observedAt
  expect(latest()).toBe('2030-05-03T08:00:00Z')
  // The limit is inclusive: this instant equals the observation's own.
  expect(latest('2030-05-03T07:00:00Z')).toBe('2030-05-03T09:00:00+02:00')
  expect(latest('2030-05-01T08:00:00Z')).toBeUndefined()
})
