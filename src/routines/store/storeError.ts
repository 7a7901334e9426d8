import { ProcessError } from '../../processes/ProcessError.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type StorageReason, WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type {
  StoreAnswer,
  StoreFailureCode,
} from '../../shared/node/routineStore/routineStoreProtocol.ts'

const systemCodes: Record<StorageReason, string> = {
  'storage-full': 'ENOSPC',
  'storage-busy': 'EBUSY',
  'storage-unavailable': 'EIO',
}

/** A failure of routine storage, told as the failure of a file. */
export function storageError(reason: StorageReason, cause?: unknown) {
  const error = new Error('Routine storage could not be used.', { cause })
  return new WorkspaceSaveError(Object.assign(error, { code: systemCodes[reason] }))
}

/** What the store's process has answered in place of a value. */
export function answeredError({ failure, scope }: Extract<StoreAnswer, { failure: unknown }>) {
  if (isStorageReason(failure)) return storageError(failure)
  const message = 'Routine storage could not complete the operation.'
  return new ProductError(failure, message, scope && { routineStorageScope: scope })
}

/** A process that crashed or fell silent means storage that can't be reached now. */
export function processFailure(failure: unknown) {
  const isAtFault = failure instanceof ProcessError && failure.problem !== 'stopped'
  return isAtFault ? storageError('storage-unavailable', failure) : failure
}

function isStorageReason(code: StoreFailureCode): code is StorageReason {
  return Object.hasOwn(systemCodes, code)
}
