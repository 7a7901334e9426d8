import { access, rename, rm } from 'node:fs/promises'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'

/** Where the state from before a restore is kept until the restored workspace is in its place. */
export function stateBeforeRestore(databasePath: string) {
  return `${databasePath}-before-restore`
}

/**
 * Ends a restore that the application didn't live to end. The workspace was never put in its place, and
 * the present one must not go on with settings and runs of an old backup.
 */
export async function takeBackRestore(
  store: Pick<RoutineStore, 'restore'>,
  workspaceId: string,
  previous: string,
) {
  const isCutOff = await access(previous).then(
    () => true,
    () => false,
  )
  if (!isCutOff) return
  try {
    await store.restore(previous, workspaceId)
  } catch (failure) {
    if (!isOfCopy(failure)) throw failure
    // It would be refused each time, and no routine could ever run again.
    diagnostics.capture('routine.failed', failure, { stage: 'storage' })
    return rename(previous, `${previous}-refused`)
  }
  await rm(previous)
}

/** Whether the copy is at fault, not the store. */
function isOfCopy(failure: unknown) {
  return (
    failure instanceof ProductError &&
    (failure.code === 'validation-failed' || failure.code === 'uncertain-outcome') &&
    failure.detail.routineStorageScope === undefined
  )
}
