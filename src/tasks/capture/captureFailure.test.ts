/*
 * Follows a failure along its whole way: to the code it gets, and on to the problem that the user
 * reads. The first table holds the order of the checks, the second passes the result of one
 * function to the other.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { accountChangedError } from '../../runtime/unusableRuntime.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { captureProblem, describeCaptureFailure } from './captureFailure.ts'

/**
 * Parsing null as a string gives a real ZodError. Both failures carry it as their cause, yet only
 * the plain Error may become `invalid-agent-output`.
 */
const cause = z.string().safeParse(null).error

test.each([
  ['invalid-agent-output', new Error('The answer is no task list.', { cause })],
  ['uncertain-outcome', new ProductError('uncertain-outcome', 'Damaged.', {}, { cause })],
])('%s: only the answer of the AI is its fault', (errorCode, failure) => {
  expect(describeCaptureFailure(failure)).toEqual({ errorCode })
})

test.each([
  [accountChangedError(), 'Task Capture needs Claude sign-in', false],
  [
    new RoutineStageError('usage-exhausted', 'x'),
    "Task Capture reached Claude's usage limit",
    true,
  ],
  [new ProductError('runtime-unavailable', 'x'), 'Task Capture could not reach Claude', true],
])(
  '%s is told by its cause, and tried again where that helps',
  (failure, summary, automaticRetry) => {
    const described = describeCaptureFailure(failure)
    const problem = captureProblem(described, { providerId: 'anthropic', retryable: true })
    expect(problem).toMatchObject({ summary, automaticRetry })
  },
)
