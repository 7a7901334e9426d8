import { randomUUID } from 'node:crypto'
import { initialSetupJourney } from '../../setup/initialSetupJourney.ts'
import { SetupJourneyCoordinator } from '../../setup/SetupJourneyCoordinator.ts'
import { SetupStateStore } from '../../setup/SetupStateStore.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticLogger } from '../../shared/node/diagnostics/DiagnosticLogger.ts'
import { SystemTimezone } from '../../shared/node/SystemTimezone.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { SetupJourney } from '../../shared/records/setupJourney.ts'
import { TimezoneResolver } from '../../shared/TimezoneResolver.ts'
import { readManifest } from '../../workspace/readManifest.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'
import type { WorkspaceWatchers } from './WorkspaceWatchers.ts'
import { explainWorkspaceFailure } from './workspaceFailure.ts'

export interface OpeningNeeds {
  shell: ShellState
  settings: SettingsStore
  watchers: WorkspaceWatchers
  diagnosticLog: Pick<DiagnosticLogger, 'setWorkspace'>
  sendToWindow: SendToWindow
}

/**
 * Makes a folder the open workspace. Must run in the workspace's turn. Each service has two places
 * here, since the services of the previous workspace end before the memory serves another folder.
 */
export async function openWorkspace(folder: string, needs: OpeningNeeds, { created = false } = {}) {
  const { shell, settings, watchers, diagnosticLog, sendToWindow } = needs
  const { workspace, aiDefaults } = shell
  workspace.generation += 1
  diagnostics.emit('workspace.open', { outcome: 'started' })
  try {
    // The previous workspace ends.
    await watchers.stopWorkspaceWatchers()
    await workspace.setupJourney?.close()
    workspace.setupJourney = null

    // The folder takes its place.
    await watchers.startWorkspaceWatchers(folder)
    const { workspaceId, timezone } = await readManifest(folder)
    workspace.timezones = resolveTimezones(timezone, sendToWindow)
    workspace.id = workspaceId
    const fallback = defaultRunProfile(aiDefaults.providerId)
    aiDefaults.adoptWorkspace(await settings.aiProfiles(workspaceId, fallback))
    diagnosticLog.setWorkspace(workspaceId)
    workspace.path = folder

    // Its services begin.
    workspace.setupJourney = await openSetupJourney(folder, workspaceId, created, sendToWindow)

    // It is ready.
    workspace.isOpen = true
    sendWorkspaceEvent(sendToWindow, { type: 'opened', path: folder })
    diagnostics.emit('workspace.open', { outcome: 'completed' })
  } catch (error) {
    // The services now belong partly to one workspace and partly to the other.
    workspace.isOpen = false
    await watchers.stopWorkspaceWatchers()
    throw await explainWorkspaceFailure(folder, error)
  }
}

function resolveTimezones(preference: string, sendToWindow: SendToWindow) {
  return new TimezoneResolver(preference, new SystemTimezone(), (state, previous) => {
    sendToWindow('workspace.timezone.changed', state)
    if (state.effectiveTimezone !== previous.effectiveTimezone) sendToWindow('calendar.changed', {})
  })
}

async function openSetupJourney(
  folder: string,
  workspaceId: string,
  created: boolean,
  sendToWindow: SendToWindow,
) {
  const store = new SetupStateStore(folder)
  const journey = initialSetupJourney(workspaceId, randomUUID(), new Date().toISOString())
  await store.initialize({ ...journey, existingWorkspace: !created })
  const changed = (journey: SetupJourney) => sendToWindow('setup.changed', journey)
  return new SetupJourneyCoordinator({ workspaceId, store, changed })
}
