import { ProductError } from '../shared/errors/ProductError.ts'
import { describeStorageFailure, systemErrorCode } from '../shared/errors/storageErrors.ts'

/** Takes the place of the system's own words, which name a file that the user has never seen. */
export function unusableFolderError(cause: unknown) {
  const isFull = systemErrorCode(cause) === 'ENOSPC'
  const message =
    (isFull && describeStorageFailure(cause)) ||
    'Tavrin cannot use this folder. Choose another one.'
  return new ProductError('invalid-path', message, {}, { cause })
}
