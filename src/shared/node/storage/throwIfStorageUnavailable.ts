import { EvidenceUnavailableError, systemErrorCode } from '../../errors/storageErrors.ts'

const busyCodes = new Set(['EBUSY', 'EAGAIN', 'EPERM', 'EACCES'])
const unavailableCodes = new Set([
  'EIO',
  'ESTALE',
  'ETIMEDOUT',
  'EMFILE',
  'ENFILE',
  'ENODEV',
  'ENOTCONN',
])

/**
 * For readers of saved evidence, on a failure they caught: raises when the evidence may well exist
 * but cannot be read now. Returns when the failure, such as a missing file, is theirs to judge.
 */
export function throwIfStorageUnavailable(failure: unknown) {
  if (failure instanceof EvidenceUnavailableError) throw failure
  const code = systemErrorCode(failure) ?? ''
  if (busyCodes.has(code)) throw new EvidenceUnavailableError('storage-busy', { cause: failure })
  if (unavailableCodes.has(code)) {
    throw new EvidenceUnavailableError('storage-unavailable', { cause: failure })
  }
}
