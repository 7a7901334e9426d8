import { randomUUID } from 'node:crypto'
import type { SetupWork } from '../../../routines/scheduler/SchedulerNeeds.ts'
import { initialSetupJourney } from '../../../setup/initialSetupJourney.ts'
import { SetupJourneyCoordinator } from '../../../setup/SetupJourneyCoordinator.ts'
import { SetupStateStore } from '../../../setup/SetupStateStore.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceSetup {
  journey: SetupJourneyCoordinator
  /** What it means for routines. While it is missing, the set-up counts as finished for them. */
  routineWork?: SetupWork
}

/** Gets to know the user. Without it the workspace stays as it is. */
export async function openSetup(opening: WorkspaceOpening): Promise<WorkspaceSetup> {
  const { folder, created, application, manifest } = opening
  const { workspaceId } = manifest
  const store = new SetupStateStore(folder)
  const journey = new SetupJourneyCoordinator({
    workspaceId,
    store,
    changed: (state) => application.sendToWindow('setup.changed', state),
  })
  opening.onEnd(() => journey.close())
  const now = new Date().toISOString()
  const first = initialSetupJourney(workspaceId, randomUUID(), now)
  // Whoever opens a workspace that was set up elsewhere is asked nothing.
  await store.initialize(created ? first : { ...first, existingWorkspace: true, dismissedAt: now })
  if (created) await journey.begin()
  return { journey }
}
