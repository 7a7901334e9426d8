import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineSnapshots } from '../../workspace/backup/snapshots.ts'
import { isReadable, keepState } from './keepState.ts'
import type { RoutineStoreClient } from './RoutineStoreClient.ts'

/** The store of a workspace, for as long as a snapshot is made or put back. */
export interface StoreLease {
  client: Pick<RoutineStoreClient, 'store' | 'moveFile'>
  databasePath: string
  /** A restore says how it has ended: after `failed`, nobody knows what the store holds. */
  release(outcome?: 'commit' | 'rollback' | 'failed'): Promise<void>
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
    const { client, release } = await this.#acquire(workspaceId, { isRestore: false, signal })
    try {
      // A restore would refuse this backup, when it may be all that is left.
      if (!(await isReadable(client.store, workspaceId))) {
        throw new ProductError(
          'uncertain-outcome',
          'The settings of your routines are damaged, so this backup could not be restored. Restore an earlier backup or reset the tracking of routines first.',
        )
      }
      await client.store.snapshot(path)
      signal?.throwIfAborted()
    } finally {
      await release()
    }
  }

  /** The state from before is kept until the caller has decided, also when the application ends. */
  async restoreSnapshot(workspaceId: string, path: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const lease = await this.#acquire(workspaceId, { isRestore: true, signal })
    const before = await keepState(lease, workspaceId, signal).catch(async (failure) => {
      await lease.release('rollback')
      throw failure
    })
    let isSettled = false
    const settle = async (outcome: 'commit' | 'rollback', work: Promise<void>) => {
      isSettled = true
      try {
        await work
      } catch (failure) {
        await lease.release('failed')
        throw failure
      }
      await lease.release(outcome)
    }

    let isChanged = true
    try {
      await lease.client.store.restore(path, workspaceId).catch((failure) => {
        // The store has refused it, and is as it was. Without its answer nobody knows.
        isChanged = !(failure instanceof ProductError)
        throw failure
      })
      signal?.throwIfAborted()
    } catch (failure) {
      await settle('rollback', before.putBack(isChanged))
      throw failure
    }
    return {
      commit: async () => (isSettled ? undefined : settle('commit', before.forget())),
      rollback: async () => (isSettled ? undefined : settle('rollback', before.putBack(true))),
    }
  }
}
