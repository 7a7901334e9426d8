import { expect, test } from 'vitest'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { describeCaptureFailure } from './captureFailure.ts'

const cause = z.string().safeParse(null).error

test.each([
  ['invalid-agent-output', new Error('The answer is no task list.', { cause })],
  ['uncertain-outcome', new ProductError('uncertain-outcome', 'Damaged.', {}, { cause })],
])('%s: only the answer of the AI is its fault', (errorCode, failure) => {
  expect(describeCaptureFailure(failure)).toEqual({ errorCode })
})
