/*
 * Turns whatever a product tool throws into a small record that a model can act on: a code, a
 * message, advice on recovery and, where known, the faulty fields or an authorization reason.
 * `buildControlledToolFailure` picks the case, and `describe` adds the advice for the code and
 * clips the message to the schema's limit. The error class lets a finished record travel as an
 * exception; passed to the builder again, it yields the same record.
 */
import * as z from 'zod'
import { ProductError, type ProductErrorCode, productErrorCodeSchema } from './ProductError.ts'

/** Why the user's own message does not authorize a change. */
export const authorizationReasonSchema = z.enum([
  'not-requested',
  'ambiguous',
  'quoted-or-untrusted',
  'unsupported-detail',
])
export type AuthorizationReason = z.infer<typeof authorizationReasonSchema>

/** What a product tool answers the model in place of an exception. */
export const controlledToolFailureSchema = z.strictObject({
  code: productErrorCodeSchema,
  message: z.string().max(500),
  recovery: z.string().max(300),
  issues: z
    .array(z.strictObject({ field: z.string().max(160), message: z.string().max(240) }))
    .max(8),
  authorizationReason: authorizationReasonSchema.optional(),
})
export type ControlledToolFailureRecord = z.infer<typeof controlledToolFailureSchema>

/** Carries the record unchanged from the process that answers a tool call to the one that asked. */
export class ControlledToolFailure extends Error {
  override readonly name = 'ControlledToolFailure'
  readonly failure: ControlledToolFailureRecord

  constructor(failure: ControlledToolFailureRecord) {
    super(failure.message)
    this.failure = failure
  }
}

/**
 * Typed over `ProductErrorCode`, so a new code doesn't compile until it has a text here. Keep each
 * text within the 300 characters that the schema allows for `recovery`, because `describe` doesn't
 * clip it.
 */
export const ControlledToolRecovery: Record<ProductErrorCode, string> = {
  cancelled: 'The operation was cancelled. Check current state before trying again.',
  conflict:
    'Read the current record and retry with its latest revision; do not overwrite intervening changes.',
  'invalid-path':
    'Use a path inside the authorized location. For memory tools, use a configured vault-relative collection path.',
  'not-found':
    'Search or list the current records, resolve the exact target, and retry with its current identifier.',
  'policy-blocked':
    'Follow the stated authority restriction. Ask for the missing user instruction or clarification; do not bypass it with another tool.',
  'runtime-unavailable':
    'The check or runtime failed; this is not an authorization denial. Check current state before retrying.',
  unsupported:
    'Use the supported operation described in the error, without changing the requested outcome.',
  'validation-failed':
    'Correct the indicated fields and retry the controlled tool. If the cause is unclear, inspect the current record first.',
  'uncertain-outcome':
    'The result is uncertain. Reconcile the record or receipt before retrying to avoid a duplicate change.',
  internal:
    'An internal error prevented confirmation. Inspect current state before retrying; do not claim success.',
}

/**
 * Without the first check, a wrapped record would fall through to 'internal' and lose its code and
 * issues. Values of an unknown kind get a fixed message, so their own text doesn't enter the
 * record.
 */
export function buildControlledToolFailure(failure: unknown): ControlledToolFailureRecord {
  if (failure instanceof ControlledToolFailure) return failure.failure
  if (failure instanceof z.ZodError) {
    // The limits 8, 160 and 240 repeat those of the schema and must change together with them. A
    // path of `note` and `field0` becomes 'note.field0'.
    return describe('validation-failed', 'The tool request contains invalid fields.', {
      issues: failure.issues.slice(0, 8).map(({ path, message }) => ({
        field: path.map(String).join('.').slice(0, 160) || 'request',
        message: message.slice(0, 240),
      })),
    })
  }
  if (failure instanceof ProductError) {
    // A reason that is missing or not in the enum is left out, since the record would otherwise
    // fail its own schema.
    const reason = authorizationReasonSchema.safeParse(failure.detail.authorizationReason)
    return describe(
      failure.code,
      failure.message,
      reason.success ? { authorizationReason: reason.data } : {},
    )
  }
  return describe('internal', 'The controlled tool failed.')
}

function describe(
  code: ProductErrorCode,
  message: string,
  more: Partial<ControlledToolFailureRecord> = {},
): ControlledToolFailureRecord {
  // `more` is spread last so that its issues replace the empty list; a code or message in it would
  // win over the arguments too.
  return {
    code,
    message: message.slice(0, 500),
    recovery: ControlledToolRecovery[code],
    issues: [],
    ...more,
  }
}
