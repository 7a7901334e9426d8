/*
 * Checks which code is read out of a failure.
 */
import { expect, test } from 'vitest'
import { serviceErrorCode } from './describeServiceError.ts'

// The last row names a known code but is no Error, so it counts as an outage.
test.each([
  [new Error('Request failed: {"code":"conflict"}'), 'conflict'],
  [new Error('{"code":"validation-failed","message":"No."}'), 'service-unavailable'],
  [new Error('The connection was lost'), 'service-unavailable'],
  ['conflict', 'service-unavailable'],
])('%s', (error, code) => {
  expect(serviceErrorCode(error)).toBe(code)
})
