/** Why storage failed, in the three words that users and retries need. */
export type StorageReason = 'storage-full' | 'storage-busy' | 'storage-unavailable'

/** A write failed. The file still holds what it held before. */
export class WorkspaceSaveError extends Error {
  override readonly name = 'WorkspaceSaveError'
  readonly code: string | undefined
  readonly reason: StorageReason

  constructor(cause: unknown) {
    super('Tavrin could not save workspace data.', { cause })
    this.code = systemErrorCode(cause)
    this.reason = saveFailureReason(this.code)
  }
}

/** Saved evidence exists but cannot be read right now, so nothing may be concluded from it. */
export class EvidenceUnavailableError extends Error {
  override readonly name = 'EvidenceUnavailableError'
  readonly reason: Exclude<StorageReason, 'storage-full'>

  constructor(reason: Exclude<StorageReason, 'storage-full'>, options?: ErrorOptions) {
    super('Saved evidence is temporarily unavailable.', options)
    this.reason = reason
  }
}

/** The operating system's name for a failure, such as `ENOSPC`. */
export function systemErrorCode(failure: unknown) {
  const code = (failure as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' ? code : undefined
}

/** A failure of a file or a disk in the user's words; nothing for any other failure. */
export function describeStorageFailure(failure: unknown) {
  const code = systemErrorCode(failure) ?? ''
  if (isFullDiskCode(code)) return 'The disk is full. Free some space, then try again.'
  const { path } = Object(failure instanceof WorkspaceSaveError ? failure.cause : failure)
  // A file is written beside the one whose place it takes: people know only that one.
  const known = typeof path === 'string' && path.replace(/\.tmp-[0-9a-f-]{36}$/, '')
  const file = known ? `“${known}”` : 'a file that it needs'
  if (isBusyCode(code) || code === 'EROFS')
    return `Tavrin cannot use ${file} now. Close it in other programs, and check who may open it.`
  if (code === 'EIO') return `The disk did not give ${file}. Check whether it is damaged.`
  return undefined
}

/** Also of a user whose share of the disk is used up, and of a database. */
export function isFullDiskCode(code: string | undefined) {
  return code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL'
}

function saveFailureReason(code: string | undefined): StorageReason {
  if (isFullDiskCode(code)) return 'storage-full'
  return isBusyCode(code) ? 'storage-busy' : 'storage-unavailable'
}

/** Whether another program holds the file, or seems to: Windows then says that access is denied. */
export function isBusyCode(code: string | undefined) {
  return code === 'EPERM' || code === 'EACCES' || code === 'EBUSY'
}
