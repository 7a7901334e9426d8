import * as z from 'zod'

export const productErrorCodeSchema = z.enum([
  'cancelled',
  'conflict',
  'invalid-path',
  'not-found',
  'policy-blocked',
  'runtime-unavailable',
  'unsupported',
  'validation-failed',
  'uncertain-outcome',
  'internal',
])
export type ProductErrorCode = z.infer<typeof productErrorCodeSchema>

/** A failure with a fixed code for programs and a sentence for the user. */
export class ProductError extends Error {
  override readonly name = 'ProductError'
  readonly code: ProductErrorCode
  readonly detail: Record<string, unknown>

  constructor(
    code: ProductErrorCode,
    message: string,
    detail: Record<string, unknown> = {},
    options?: ErrorOptions,
  ) {
    super(message, options)
    this.code = code
    this.detail = detail
  }
}

/** Memory that a write relied on changed after it was read. */
export class SupportingMemoryChangedError extends ProductError {
  constructor() {
    super('conflict', 'Supporting memory changed. Refresh the affected work before trying again.')
  }
}

/** The wait for the workspace's write turn ran out. */
export class WorkspaceBusyError extends ProductError {
  constructor() {
    super('conflict', 'The workspace is still saving another change. Try again shortly.')
  }
}

/** Recovery records must be reconciled before more routine work is admitted. */
export class RecoveryBookkeepingError extends ProductError {
  constructor() {
    super('conflict', 'Recovery bookkeeping must be reconciled before admission.')
  }
}

/** An earlier change of the AI account still waits for its verification. */
export class RuntimeAccountChangeUnverifiedError extends ProductError {
  constructor() {
    super('policy-blocked', 'The previous AI account change needs verification.')
  }
}

/** A file that a conversation showed or wrote is gone from its saved place. */
export function deliverableMissingError() {
  return new ProductError(
    'not-found',
    'This document is no longer available at its saved location.',
  )
}
