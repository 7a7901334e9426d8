import { systemErrorCode } from './storageErrors.ts'

/** What a step on a file or folder gives; nothing when there is none. */
export async function ifPresent<T>(step: Promise<T>) {
  try {
    return await step
  } catch (failure) {
    if (systemErrorCode(failure) === 'ENOENT') return undefined
    throw failure
  }
}
