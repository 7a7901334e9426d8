/*
 * Pins how failures are sorted into codes and which of them are final, when a retry is refused for
 * lack of time or allowance, and how a batch shrinks after a failure. The table tests give plain
 * inputs and results; the middle one moves a test clock and spends an allowance, so its steps
 * depend on those before.
 */
import { expect, test } from 'vitest'
import { TestClock } from '../../../test/support/TestClock.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { RoutineStageError } from '../RoutineStageError.ts'
import { isNonRetryableFailure, routineFailureCode } from './failureCodes.ts'
import { RetryAllowance } from './RetryAllowance.ts'
import { routineBatchSize } from './routineBatchSize.ts'
import { claimRetryOrYield, hasTimeForStage } from './stageBudgets.ts'

const later = new Date(Date.now() + 60_000).toISOString()
/**
 * The failure named in the details counts, not the error's own `runtime-unavailable`.
 */
const signedOut = { failure: { stage: 'runtime', code: 'authentication', count: 1 } }

test.each([
  [new RoutineStageError('structured-output-missing', ''), 'invalid-structured-output', false],
  [new RoutineStageError('rate-limit', ''), 'usage-exhausted', true],
  [new RoutineStageError('invalid-evidence', ''), 'invalid-structured-output', false],
  [new RoutineStageError('network', '', { retryNotBefore: later }), 'network', true],
  [new ProductError('runtime-unavailable', '', signedOut), 'authentication', true],
  [new ProductError('runtime-unavailable', ''), 'runtime-unavailable', false],
  [new ProductError('conflict', ''), 'provider', false],
  [new Error('Any'), 'provider', false],
])('%o counts as %s', (error, code, isFinal) => {
  expect(routineFailureCode(error)).toBe(code)
  expect(isNonRetryableFailure(error)).toBe(isFinal)
})

test('steps are tried again as long as that may help and there is time', async () => {
  const plan = { evidenceRevision: 'mail', implementationRevision: 'repair-1' }
  const clock = new TestClock()
  // A repair needs 90 s plus 2 s of margin: 93 s are enough, the 91 s left after the first sleep
  // are not.
  const budget = {
    deadlineAt: clock.now().getTime() + 93_000,
    now: () => clock.now(),
    retries: new RetryAllowance(3),
  }
  expect(hasTimeForStage(budget, 'repair')).toBe(true)
  clock.sleep(2000)
  expect(hasTimeForStage(budget, 'repair')).toBe(false)
  const claim = (asked?: typeof plan) => claimRetryOrYield(budget, undefined, asked)
  const spent = 'The retry allowance was reached.'
  await claim(plan)
  await claim(plan)
  // The same plan is refused a third time although one of the three retries is left; another plan
  // can still take it.
  await expect(claim(plan)).rejects.toThrow(spent)
  await claim({ ...plan, evidenceRevision: 'other' })
  await expect(claim()).rejects.toThrow(spent)
  // Now no time is left, and that is reported before the allowance is asked.
  clock.sleep(91_000)
  await expect(claim(plan)).rejects.toThrow('in a fresh dispatch')
})

test.each([
  ['split-batch', 5, 3],
  ['isolate-target', 5, 1],
  ['isolate-target', 0, 0],
  ['resume', 5, 5],
])('after %s a batch of %i holds %i', (strategy, size, next) => {
  expect(routineBatchSize(strategy, size)).toBe(next)
})
