import { rename, rm } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineSnapshots } from '../../workspace/backup/snapshots.ts'
import { stateBeforeRestore, takeBackRestore } from './takeBackRestore.ts'

type Outcome = 'commit' | 'rollback' | 'failed'

/** The store of a workspace, for as long as a snapshot is made or put back. */
export interface StoreLease {
  store: Pick<RoutineStore, 'snapshot' | 'restore' | 'preferences' | 'latestResults'>
  databasePath: string
  /** A restore says how it has ended: after `failed`, nobody knows what the store holds. */
  release(outcome?: Outcome): Promise<void>
}

/** For a restore, the workspace's work must stand still until the lease is released. */
type AcquireStore = (
  workspaceId: string,
  options: { isRestore: boolean; signal?: AbortSignal },
) => Promise<StoreLease>

/** Takes the state of the routines into backups, and back from them. */
export class RoutineSnapshotRestore implements RoutineSnapshots {
  #acquire: AcquireStore

  constructor(acquire: AcquireStore) {
    this.#acquire = acquire
  }

  async writeSnapshot(workspaceId: string, path: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const { store, release } = await this.#acquire(workspaceId, { isRestore: false, signal })
    try {
      await assertRestorable(store, workspaceId)
      await store.snapshot(path)
      signal?.throwIfAborted()
    } finally {
      await release()
    }
  }

  /** The state from before is kept until the caller has decided, also when the application ends. */
  async restoreSnapshot(workspaceId: string, path: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const lease = await this.#acquire(workspaceId, { isRestore: true, signal })
    const previous = stateBeforeRestore(lease.databasePath)
    // Half a copy must not be taken for the state from before.
    const unfinished = `${previous}-unfinished`
    try {
      await takeBackRestore(lease.store, workspaceId, previous)
    } catch (failure) {
      await lease.release('rollback')
      throw failure
    }
    let isSettled = false
    const settle = async (outcome: Outcome) => {
      isSettled = true
      // After a failure the copy is all that is left of the state from before.
      if (outcome !== 'failed') await rm(previous, { force: true })
      await rm(unfinished, { force: true })
      await lease.release(outcome)
    }
    const putBack = async () => {
      try {
        await lease.store.restore(previous, workspaceId)
      } catch (failure) {
        await settle('failed')
        throw failure
      }
      await settle('rollback')
    }

    let isChanged = false
    try {
      await lease.store.snapshot(unfinished)
      signal?.throwIfAborted()
      await rename(unfinished, previous)
      isChanged = true
      await lease.store.restore(path, workspaceId).catch((failure) => {
        // The store has refused it, and is as it was. Without its answer nobody knows.
        isChanged = !(failure instanceof ProductError)
        throw failure
      })
      signal?.throwIfAborted()
    } catch (failure) {
      await (isChanged ? putBack() : settle('rollback'))
      throw failure
    }
    return {
      commit: async () => (isSettled ? undefined : settle('commit')),
      rollback: async () => (isSettled ? undefined : putBack()),
    }
  }
}

/** A restore refuses a backup in which one of these is damaged, when it may be all that is left. */
async function assertRestorable(store: StoreLease['store'], workspaceId: string) {
  try {
    await store.preferences(workspaceId)
    await store.latestResults('result')
    await store.latestResults('scheduled')
  } catch (failure) {
    if (!(failure instanceof ProductError) || failure.code !== 'uncertain-outcome') throw failure
    throw new ProductError(
      'uncertain-outcome',
      'The settings of your routines are damaged, so this backup could not be restored. Restore an earlier backup first.',
      {},
      { cause: failure },
    )
  }
}
