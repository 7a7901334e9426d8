/*
 * Checks how thrown values become bounded records for a model: Zod errors, product errors, an
 * already wrapped record and a bare string. The first test covers the issue list, the second
 * covers clipping, schema validity and identity.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import {
  buildControlledToolFailure,
  ControlledToolFailure,
  controlledToolFailureSchema,
} from './controlledToolFailure.ts'
import { ProductError } from './ProductError.ts'

test('the model learns which fields of its request are wrong', () => {
  const names = Array.from({ length: 12 }, (_, index) => `field${index}`)
  const request = z.object({
    note: z.object(Object.fromEntries(names.map((n) => [n, z.string()]))),
  })
  const failure = buildControlledToolFailure(request.safeParse({ note: {} }).error)
  expect(failure).toMatchObject({ code: 'validation-failed', issues: expect.any(Array) })
  expect(failure.issues.map(({ field }) => field)).toEqual(
    names.slice(0, 8).map((name) => `note.${name}`),
  )
  // Null fails at the root, so the issue has an empty path; its joined text is '' and falls back
  // to 'request'.
  const { issues } = buildControlledToolFailure(request.safeParse(null).error)
  expect(issues).toMatchObject([{ field: 'request' }])
})

test('the record stays within its bounds and travels unchanged', () => {
  const refused = new ProductError('policy-blocked', 'x'.repeat(600), {
    authorizationReason: 'ambiguous',
  })
  const failure = buildControlledToolFailure(refused)
  expect(controlledToolFailureSchema.parse(failure)).toEqual(failure)
  expect(failure).toMatchObject({
    code: 'policy-blocked',
    message: 'x'.repeat(500),
    authorizationReason: 'ambiguous',
  })
  // `toBe` demands the very same object: a wrapped record is taken out again, not described a
  // second time.
  expect(buildControlledToolFailure(new ControlledToolFailure(failure))).toBe(failure)
  expect(buildControlledToolFailure('secret')).toMatchObject({
    code: 'internal',
    message: 'The controlled tool failed.',
  })
})
