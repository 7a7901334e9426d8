import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { RoutineStorageStatus } from '../../shared/records/routineStorage.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { firstPreference } from '../scheduler/firstPreference.ts'
import { isReadable } from './keepState.ts'
import type { RoutinePreferencesFile } from './RoutinePreferencesFile.ts'
import { RoutineStorageGate } from './RoutineStorageGate.ts'
import type { RoutineStoreClient } from './RoutineStoreClient.ts'
import { stateBeforeRestore, takeBackRestore } from './takeBackRestore.ts'
import { keepAside, returnFile, setFileAside } from './unreadableFile.ts'

interface Needs {
  workspaceId: string
  clock: SystemClock
  client: Pick<RoutineStoreClient, 'store' | 'restart' | 'moveFile'>
  databasePath: string
  preferences: Pick<RoutinePreferencesFile, 'read'>
  changed(status: RoutineStorageStatus): void
}

/** Whether the routine store can be used, and whether routines may run on it. */
export class RoutineStorageGates {
  readonly storage: RoutineStorageGate
  /** Damage keeps it shut until the workspace is opened again. */
  readonly execution: RoutineStorageGate
  /** What must be settled before any routine runs; whoever runs them sets it. */
  prepareExecution: ((signal: AbortSignal) => Promise<unknown>) | undefined
  #needs: Needs
  #isFirstCheck = true

  constructor(needs: Needs) {
    this.#needs = needs
    const { workspaceId, clock, client } = needs
    const changed = () => needs.changed(this.read())
    this.storage = new RoutineStorageGate({
      identity: `${workspaceId}:routine-storage`,
      clock,
      reopen: () => client.restart(),
      initialize: (signal) => this.#initialize(signal),
      changed,
    })
    this.execution = new RoutineStorageGate({
      identity: `${workspaceId}:routine-execution`,
      clock,
      reopen: () => this.storage.require(),
      initialize: async (signal) => {
        await this.storage.require()
        signal.throwIfAborted()
        await this.prepareExecution?.(signal)
      },
      changed,
    })
  }

  /** The worse of both, with a revision that rises with either. */
  read(): RoutineStorageStatus {
    const storage = this.storage.read()
    const execution = this.execution.read()
    const worse = severityOf(execution) > severityOf(storage) ? execution : storage
    return { ...worse, revision: storage.revision + execution.revision }
  }

  /** The user asks for a check now. */
  async recheck() {
    const isReady = await this.storage.ensure(true)
    // Otherwise routines would still wait for room on the disk that has been there for hours.
    if (isReady) await this.execution.ensure(this.execution.read().reason !== 'integrity')
    return this.read()
  }

  /**
   * Begins a new store in place of one that can't be read. Nobody knows which routines the user had
   * switched off, so that all are off in it.
   */
  async replaceUnreadable() {
    const { workspaceId, client, databasePath, clock } = this.#needs
    if (await isReadable(client.store, workspaceId)) return
    const now = clock.now().toISOString()
    const first = BuiltInRoutines.map(({ id }) => firstPreference(workspaceId, id, now))
    await setFileAside(client)
    try {
      await client.store.initializePreferences(
        workspaceId,
        first.map((preference) => ({ ...preference, enabled: false })),
      )
      await keepAside(databasePath)
    } catch (failure) {
      await returnFile(client, databasePath)
      throw failure
    }
    this.storage.forgetDamage()
    this.execution.forgetDamage()
    await this.execution.ensure()
  }

  invalidate(failure: unknown) {
    this.storage.invalidate(failure)
    this.execution.invalidate(failure)
  }

  close() {
    this.storage.close()
    this.execution.close()
  }

  async #initialize(signal: AbortSignal) {
    const { workspaceId, client, databasePath, preferences } = this.#needs
    const { store } = client
    // Later ones may come while a restore is under way.
    if (this.#isFirstCheck) {
      await returnFile(client, databasePath)
      await takeBackRestore(store, workspaceId, stateBeforeRestore(databasePath))
      this.#isFirstCheck = false
      signal.throwIfAborted()
    }
    const isInitialized = await store.preferencesInitialized(workspaceId)
    signal.throwIfAborted()
    if (!isInitialized) {
      const first = await preferences.read(workspaceId).catch((failure) => {
        // Not the store is damaged, and the file may still be on its way from another computer.
        throw new WorkspaceSaveError(failure)
      })
      signal.throwIfAborted()
      await store.initializePreferences(workspaceId, first)
      signal.throwIfAborted()
    }
    // A damaged configuration must show before anything relies on it.
    await store.preferences(workspaceId)
    signal.throwIfAborted()
    await store.generation(workspaceId)
  }
}

function severityOf({ state, reason }: RoutineStorageStatus) {
  if (reason === 'integrity') return 3
  return { ready: 0, recovering: 1, blocked: 2 }[state]
}
