import type { StoreLease } from '../../routines/store/RoutineSnapshotRestore.ts'
import { RoutineStoreClient } from '../../routines/store/RoutineStoreClient.ts'
import { routineDatabasePath } from '../../routines/store/routineDatabasePath.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { timeLimit } from '../../shared/timeLimit.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

type Needs = Pick<ApplicationServices, 'desktop' | 'shell' | 'deviceKey' | 'runtime' | 'watchers'>

const patienceMs = 60_000

/** The routine store of a workspace for a backup, whether the workspace is open or not. */
export async function leaseRoutineStore(
  needs: Needs,
  workspaceId: string,
  { isRestore, signal }: { isRestore: boolean; signal?: AbortSignal },
): Promise<StoreLease> {
  const { desktop, shell, deviceKey } = needs
  const { workspace } = shell
  const { userData } = desktop.application.folders
  const databasePath = routineDatabasePath({ userData, workspaceId, deviceKey })
  const open = workspace.opening?.services.routines?.client
  if (workspace.opening && workspace.id === workspaceId && open) {
    if (!isRestore) return { client: open, databasePath, release: async () => {} }
    const goOn = await holdWorkspace(needs, workspace.opening, signal)
    return {
      client: open,
      databasePath,
      async release(outcome) {
        // After a restore the workspace opens anew.
        if (outcome !== 'commit') await goOn({ withRoutines: outcome === 'rollback' })
      },
    }
  }
  const { services, clock } = desktop
  const client = new RoutineStoreClient({ services, clock, databasePath })
  return { client, databasePath, release: () => client.dispose() }
}

/**
 * Waits until nothing works in the open workspace. Answers how to let it go on: without its routines
 * when nobody knows what their store holds.
 */
async function holdWorkspace(
  { runtime, watchers }: Needs,
  opening: WorkspaceOpening,
  signal?: AbortSignal,
) {
  const resumeWork = runtime.capacity.suspend()
  // After a restore another opening takes over, which must be able to work.
  opening.onEnd(resumeWork)
  let resumeRoutines = () => {}
  const goOn = async ({ withRoutines = true } = {}) => {
    resumeWork()
    if (!opening.signal.aborted) await watchers.startWorkspaceWatchers(opening.folder)
    if (withRoutines) resumeRoutines()
  }
  try {
    resumeRoutines = (await opening.services.routines?.scheduler.hold()) ?? resumeRoutines
    const patience = timeLimit(patienceMs)
    const limit = signal ? AbortSignal.any([signal, patience]) : patience
    if (!(await runtime.capacity.waitForIdle(limit))) {
      signal?.throwIfAborted()
      const message = 'Wait for the current work to finish before restoring this workspace.'
      throw new ProductError('conflict', message)
    }
    await watchers.stopWorkspaceWatchers()
  } catch (failure) {
    await goOn()
    throw failure
  }
  return goOn
}
