/*
 * Brings up the base of a workspace: its folder is watched, its manifest read, and the
 * application's AI defaults and diagnostic log are turned to it. The manifest has to come before
 * these two, since both need the workspace id. After that the memory tools are offered to runs,
 * and a timezone resolver passes changes on to the window and the routines.
 */
import { SystemTimezone } from '../../../shared/node/SystemTimezone.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import type { WorkspaceManifest } from '../../../shared/records/workspaceManifest.ts'
import { TimezoneResolver } from '../../../shared/TimezoneResolver.ts'
import { readManifest } from '../../../workspace/readManifest.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMemory {
  manifest: WorkspaceManifest
  timezones: TimezoneResolver
}

/** The documents, and how the user wants this workspace to be. Without it there is no workspace. */
export async function openMemory(opening: WorkspaceOpening): Promise<WorkspaceMemory> {
  const { folder, application } = opening
  const { shell, settings, watchers, diagnosticLog } = application
  // Registered before the start, so the stop is in place even if starting fails halfway.
  opening.onEnd(() => watchers.stopWorkspaceWatchers())
  await watchers.startWorkspaceWatchers(folder)
  const manifest = await readManifest(folder)
  const fallback = defaultRunProfile(shell.aiDefaults.providerId)
  shell.aiDefaults.adoptWorkspace(await settings.aiProfiles(manifest.workspaceId, fallback))
  diagnosticLog.setWorkspace(manifest.workspaceId)
  opening.onEnd(offerMemory(opening))
  return { manifest, timezones: resolveTimezones(opening, manifest) }
}

/** The library offers its own tools, if it opens. */
function offerMemory({ application, services }: WorkspaceOpening) {
  const { runtime, memoryTools } = application
  // Names without the memory_ prefix are left out here, even if memoryTools knows them.
  return runtime.tools.add({
    names: memoryTools.names.filter((name) => name.startsWith('memory_')),
    async execute(name, input, context) {
      // A tool that throws ends here, so only an answered call is recorded as a success. Without
      // metrics nothing is recorded, and the answer is the same.
      const answer = await memoryTools.execute(name, input, context)
      services.metrics?.recall.recordSuccessfulTool(context.runId, context.mode, name)
      return answer
    },
  })
}

function resolveTimezones(
  { application: { sendToWindow }, services, signal }: WorkspaceOpening,
  { timezone }: WorkspaceManifest,
) {
  return new TimezoneResolver(timezone, new SystemTimezone(), (state, previous) => {
    sendToWindow('workspace.timezone.changed', state)
    // The setting can change while the effective zone stays the same, as when a fixed zone equals
    // the one in use before. The window then hears of the setting, but calendar and schedules are
    // left alone.
    if (signal.aborted || state.effectiveTimezone === previous.effectiveTimezone) return
    sendToWindow('calendar.changed', {})
    // Schedules count from the change, also while routines are paused.
    const settings = services.routines?.scheduler.prepareSettings()
    if (settings) inBackground(settings, 'workspace.failed')
  })
}
