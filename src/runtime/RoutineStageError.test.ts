/*
 * Checks how one failure code becomes two others: the product error's own `code`, and the code in
 * `detail.failure`. The table passes no facts, so its failures are derived from the code alone.
 */
import { expect, test } from 'vitest'
import { RoutineStageError } from './RoutineStageError.ts'

test.each([
  ['cancelled', 'cancelled', 'unknown'],
  ['authentication', 'runtime-unavailable', 'authentication'],
  ['network', 'runtime-unavailable', 'unavailable'],
  ['invalid-evidence', 'validation-failed', 'invalid-output'],
  ['budget-reached', 'internal', 'run-limit'],
])('%s is told to users as %s, and to retries as %s', (failureCode, code, sourceCode) => {
  const error = new RoutineStageError(failureCode, 'It did not work.')
  expect(error).toMatchObject({ code, detail: { failure: { code: sourceCode, count: 1 } } })
})

test('a known failure keeps its facts, and gets the time to try again', () => {
  const failure = { stage: 'read', code: 'rate-limit', count: 3 } as const
  // The same moment in two forms: the property keeps this text as given, while the detail holds it
  // in UTC, 10:00 at +02:00 being 08:00Z.
  const retryNotBefore = '2030-05-01T10:00:00+02:00'
  const error = new RoutineStageError('usage-exhausted', 'Wait.', { failure, retryNotBefore })
  expect(error.retryNotBefore).toBe(retryNotBefore)
  expect(error.detail).toEqual({
    failure: { ...failure, retryNotBefore: '2030-05-01T08:00:00.000Z' },
  })
})
