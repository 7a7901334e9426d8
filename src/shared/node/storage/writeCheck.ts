import { WorkspaceSaveError } from '../../errors/storageErrors.ts'

/** Raises when a write must not happen any more, for instance because its run was superseded. */
export type WriteCheck = () => void | Promise<void>

/** Performs a save whose every failure is a `WorkspaceSaveError`, except the check's own. */
export async function saveWithCheck(
  check: WriteCheck | undefined,
  save: (check: WriteCheck) => Promise<void>,
) {
  let refusal: { reason: unknown } | undefined
  const watchedCheck = async () => {
    try {
      await check?.()
    } catch (reason) {
      refusal = { reason }
      throw reason
    }
  }
  try {
    await save(watchedCheck)
  } catch (failure) {
    throw refusal ? refusal.reason : new WorkspaceSaveError(failure)
  }
}
