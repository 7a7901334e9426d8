/*
 * Checks which code `failureFromResult` gives to successes, reached limits, missing structured
 * output and errors known only by their text or status. Each row holds the result, the expected
 * code and, if it matters, whether structured output was requested.
 */
import { expect, test } from 'vitest'
import { failureFromResult } from './failureFromResult.ts'

const success = { type: 'result', subtype: 'success', is_error: false }

test.each([
  [success, undefined],
  [{ ...success, structured_output: { a: 1 } }, undefined, true],
  [{ ...success, structured_output: null }, 'structured-output-missing', true],
  [{ subtype: 'error_max_turns', is_error: true }, 'budget-reached'],
  [
    { subtype: 'error_max_structured_output_retries', is_error: true },
    'structured-output-retries-exhausted',
    true,
  ],
  [{ ...success, is_error: true, result: 'Sorry', api_error_status: 401 }, 'authentication'],
  [{ ...success, is_error: true, result: 'Too many requests' }, 'usage-exhausted'],
  // What a successful answer says about errors is no error.
  [{ ...success, result: 'Your server answered 401.' }, undefined],
  [{ subtype: 'error_during_execution', errors: ['Overloaded', 5] }, 'network'],
  [{ subtype: 'something_new' }, 'provider'],
])('the result %j fails with %s', (result, code, structuredOutputRequested = false) => {
  const failure = failureFromResult(result, structuredOutputRequested)
  // A success returns null, so `failure?.code` is undefined, which is what the rows for successes
  // expect.
  expect(failure?.code).toBe(code)
  if (failure) expect(failure.recoverable).toBe(true)
})
