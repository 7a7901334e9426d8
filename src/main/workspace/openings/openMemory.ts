import { SystemTimezone } from '../../../shared/node/SystemTimezone.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import type { WorkspaceManifest } from '../../../shared/records/workspaceManifest.ts'
import { TimezoneResolver } from '../../../shared/TimezoneResolver.ts'
import { readManifest } from '../../../workspace/readManifest.ts'
import type { ApplicationServices } from '../../ApplicationServices.ts'
import type { SendToWindow } from '../../channels/registerChannel.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMemory {
  manifest: WorkspaceManifest
  timezones: TimezoneResolver
}

/** The documents, and how the user wants this workspace to be. Without it there is no workspace. */
export async function openMemory(opening: WorkspaceOpening): Promise<WorkspaceMemory> {
  const { folder, application } = opening
  const { shell, settings, watchers, diagnosticLog, sendToWindow } = application
  opening.onEnd(() => watchers.stopWorkspaceWatchers())
  await watchers.startWorkspaceWatchers(folder)
  const manifest = await readManifest(folder)
  const fallback = defaultRunProfile(shell.aiDefaults.providerId)
  shell.aiDefaults.adoptWorkspace(await settings.aiProfiles(manifest.workspaceId, fallback))
  diagnosticLog.setWorkspace(manifest.workspaceId)
  opening.onEnd(offerMemory(application))
  return { manifest, timezones: resolveTimezones(manifest.timezone, sendToWindow) }
}

/** The library offers its own tools, if it opens. */
function offerMemory({ runtime, memoryTools }: ApplicationServices) {
  return runtime.tools.add({
    names: memoryTools.names.filter((name) => name.startsWith('memory_')),
    execute: (name, input, context) => memoryTools.execute(name, input, context),
  })
}

function resolveTimezones(preference: string, sendToWindow: SendToWindow) {
  return new TimezoneResolver(preference, new SystemTimezone(), (state, previous) => {
    sendToWindow('workspace.timezone.changed', state)
    if (state.effectiveTimezone !== previous.effectiveTimezone) sendToWindow('calendar.changed', {})
  })
}
