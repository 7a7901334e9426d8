import type { RoutineScheduler } from '../../../routines/scheduler/RoutineScheduler.ts'
import { RoutinePreferencesFile } from '../../../routines/store/RoutinePreferencesFile.ts'
import { RoutineStorageGates } from '../../../routines/store/RoutineStorageGates.ts'
import { RoutineStoreClient } from '../../../routines/store/RoutineStoreClient.ts'
import { routineDatabasePath } from '../../../routines/store/routineDatabasePath.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import { RoutineWorkRegistry } from '../../../supervision/turn/RoutineWorkRegistry.ts'
import { describeEnvironment } from '../../diagnostics/describeEnvironment.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createExecutor } from './createExecutor.ts'
import { createScheduler } from './createScheduler.ts'
import { reportOutcomes } from './reportOutcomes.ts'

export interface WorkspaceRoutines {
  /** What the routines must not lose. */
  client: RoutineStoreClient
  gates: RoutineStorageGates
  scheduler: RoutineScheduler
}

/** Comes last, for routines use everything else. Without it nothing happens by itself. */
export async function openRoutines(opening: WorkspaceOpening): Promise<WorkspaceRoutines> {
  const store = openStore(opening)
  const works = createWorks(opening, store.client)
  const scheduler = createScheduler(opening, store, {
    execution: createExecutor(opening, store.client, works),
    savedWork: { inspect: (run) => works.inspectLocalContinuation(run) },
  })
  reportOutcomes(opening, scheduler, store.client)
  store.gates.prepareExecution = async () => {
    await works.reconcileCompletedRoots(opening.manifest.workspaceId, store.client.store)
    // The window shows the settings also while routines are paused.
    await scheduler.prepareSettings()
  }
  inBackground(store.gates.execution.ensure(), 'routine.failed')
  if (!opening.application.residentMode()?.routinesPaused) scheduler.start()
  return { ...store, scheduler }
}

function createWorks({ application }: WorkspaceOpening, { store }: RoutineStoreClient) {
  const { application: program, clock } = application.desktop
  const { appVersion, buildId } = describeEnvironment(program)
  return new RoutineWorkRegistry({ store, clock, buildVersion: `${appVersion}:${buildId}` })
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
