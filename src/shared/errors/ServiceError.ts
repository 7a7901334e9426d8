import * as z from 'zod'

export const serviceErrorCodeSchema = z.enum([
  'throttled',
  'service-unavailable',
  'invalid-request',
  'conflict',
  'not-found',
])
export type ServiceErrorCode = z.infer<typeof serviceErrorCodeSchema>

/** The maker's online service refused or failed a call. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError'
  readonly code: ServiceErrorCode
  /** As the service sent it. */
  readonly retryAfter: number | undefined

  constructor(code: ServiceErrorCode, retryAfter?: number, options?: ErrorOptions) {
    super(code, options)
    this.code = code
    this.retryAfter = retryAfter
  }
}
