import { rename, rm } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { StoreLease } from './RoutineSnapshotRestore.ts'
import { stateBeforeRestore, takeBackRestore } from './takeBackRestore.ts'
import { keepAside, returnFile, setFileAside } from './unreadableFile.ts'

/** What a store held before something took its place. */
interface StateBefore {
  /** `isChanged`: something may have taken its place by now. */
  putBack(isChanged: boolean): Promise<void>
  forget(): Promise<void>
}

/** Keeps what a store holds, for as long as a restore may still be taken back. */
export async function keepState(
  { client, databasePath }: StoreLease,
  workspaceId: string,
  signal?: AbortSignal,
): Promise<StateBefore> {
  await returnFile(client, databasePath)
  if (!(await isReadable(client.store, workspaceId))) {
    await setFileAside(client)
    return {
      putBack: () => returnFile(client, databasePath),
      async forget() {
        await keepAside(databasePath)
        await rm(stateBeforeRestore(databasePath), { force: true })
      },
    }
  }

  const { store } = client
  const previous = stateBeforeRestore(databasePath)
  await takeBackRestore(store, workspaceId, previous)
  // Half a copy must not be taken for the state from before.
  const unfinished = `${previous}-unfinished`
  try {
    await store.snapshot(unfinished)
    signal?.throwIfAborted()
    await rename(unfinished, previous)
  } catch (failure) {
    await rm(unfinished, { force: true })
    throw failure
  }
  const forget = () => rm(previous, { force: true })
  return {
    async putBack(isChanged) {
      // When this fails, the copy is all that is left of it, and stays.
      if (isChanged) await store.restore(previous, workspaceId)
      await forget()
    },
    forget,
  }
}

/** Whether all can be read that a restore must find, so that it could be put back from a copy. */
export async function isReadable(
  store: Pick<RoutineStore, 'preferences' | 'latestResults'>,
  workspaceId: string,
) {
  try {
    await store.preferences(workspaceId)
    // Only these two has a restore to find: whose the store is, and how routines are set.
    await store.latestResults()
    return true
  } catch (failure) {
    if (failure instanceof ProductError && failure.code === 'uncertain-outcome') return false
    throw failure
  }
}
