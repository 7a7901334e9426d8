import { ProductError } from '../../shared/errors/ProductError.ts'

/** The answer while the routines can't work, as when their storage has failed. */
export function noRoutines(): never {
  throw new ProductError('runtime-unavailable', 'Local routines are not ready')
}
