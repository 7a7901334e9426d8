import { RoutinePreferencesFile } from '../../../routines/store/RoutinePreferencesFile.ts'
import { RoutineStorageGates } from '../../../routines/store/RoutineStorageGates.ts'
import { RoutineStoreClient } from '../../../routines/store/RoutineStoreClient.ts'
import { routineDatabasePath } from '../../../routines/store/routineDatabasePath.ts'
import type { RoutineProfiles } from '../../../runtime/profiles/AiProfileDefaults.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceRoutines {
  /** What the routines must not lose. */
  client: RoutineStoreClient
  gates: RoutineStorageGates
  scheduler?: RoutineScheduler
}

/** Runs the routines of the open workspace. */
export interface RoutineScheduler extends RoutineProfiles {
  start(): Promise<void>
  /** Begins no further routine, and resolves when those under way have ended. */
  quiesce(): Promise<void>
}

/** Comes last, for routines use everything else. Without it nothing happens by itself. */
export async function openRoutines(opening: WorkspaceOpening): Promise<WorkspaceRoutines> {
  const { client, gates } = openStore(opening)
  inBackground(gates.execution.ensure(), 'routine.failed')
  return { client, gates }
}

function openStore(opening: WorkspaceOpening) {
  const { folder, signal, application, manifest } = opening
  const { desktop, deviceKey, sendToWindow, shell } = application
  const { workspaceId } = manifest
  const { services, clock } = desktop
  const { userData } = desktop.application.folders
  const databasePath = routineDatabasePath({ userData, workspaceId, deviceKey })
  const client = new RoutineStoreClient(
    { services, clock, databasePath },
    {
      onUnavailable: (failure) => gates.invalidate(failure),
      onRevision(change) {
        if (!signal.aborted) sendToWindow('routines.state.changed', { ...change, workspaceId })
      },
      today: () => localDateContext(clock.now(), shell.workspace.timezone()).localDate,
    },
  )
  const gates: RoutineStorageGates = new RoutineStorageGates({
    workspaceId,
    clock,
    client,
    preferences: new RoutinePreferencesFile(folder, deviceKey),
    changed(status) {
      if (!signal.aborted) sendToWindow('routines.storage.changed', status)
    },
  })
  opening.onEnd(() => {
    gates.close()
    return client.dispose()
  })
  return { client, gates }
}
