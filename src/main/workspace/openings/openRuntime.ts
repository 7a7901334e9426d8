/*
 * Ties the application's AI runtime to one workspace: which profiles are the defaults, how to
 * switch provider, and which profile a background job keeps. The switch works through the same
 * profiles object that reads and saves the defaults. When the opening ends, the registry of runs,
 * the capacity and the pins are cleared or closed.
 */
import { join } from 'node:path'
import { AiProfileDefaults } from '../../../runtime/profiles/AiProfileDefaults.ts'
import { assertProfileReady } from '../../../runtime/profiles/assertProfileReady.ts'
import { RunProfilePins } from '../../../runtime/profiles/RunProfilePins.ts'
import { RuntimeProviderSwitch } from '../../../runtime/profiles/RuntimeProviderSwitch.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceRuntime {
  profiles: AiProfileDefaults
  providerSwitch: RuntimeProviderSwitch
  /** For jobs in the background that go on with the AI with which they were begun. */
  pins: RunProfilePins
}

/** Which AI this workspace uses. The agents themselves serve every workspace, but no run outlives it. */
export async function openRuntime(opening: WorkspaceOpening): Promise<WorkspaceRuntime> {
  const { folder, signal, services, application } = opening
  const { runtime, settings, shell, conversations, deviceKey } = application
  const { aiDefaults } = shell
  const { workspaceId } = opening.manifest
  opening.onEnd(() => {
    runtime.registry.dispose()
    runtime.capacity.reset()
  })

  // The device key is part of the path, so devices that share the workspace folder keep their pins
  // apart.
  const pins = new RunProfilePins({
    folder: join(folder, productFolder, 'devices', deviceKey, 'runtime-jobs'),
    selected: () => aiDefaults.backgroundProfile,
    bindProfile: (profile) => runtime.registry.bindProfile(profile),
  })
  opening.onEnd(() => pins.close())
  const profiles = new AiProfileDefaults({
    read: () => settings.aiProfiles(workspaceId, aiDefaults.conversationProfile),
    // Saving comes first, so a failed save leaves the defaults in memory as they were. The
    // provider is taken over even if the workspace has closed meanwhile, the profiles of the
    // workspace only while it is open.
    async save(defaults) {
      await settings.saveAiProfiles(workspaceId, defaults)
      aiDefaults.providerId = defaults.defaultProfile.providerId
      if (!signal.aborted) aiDefaults.adoptWorkspace(defaults)
    },
    // Looked up late, because routines open last and may be missing.
    routines: () => services.routines?.scheduler,
  })
  const providerSwitch = new RuntimeProviderSwitch({
    async assertReady(profile) {
      await assertProfileReady(runtime, profile, folder)
      // The check before it takes time, and the workspace may close meanwhile. Looking only
      // beforehand would let a switch go on in a workspace that is no longer open.
      if (!signal.aborted) return
      const message = 'The workspace changed. Try again in the selected workspace.'
      throw new ProductError('conflict', message)
    },
    defaults: profiles,
    listConversations: () => conversations.store.listMetadata(workspaceId),
    // The metadata is written inside an operation of the conversation and not directly, so the
    // change runs under whatever order those operations keep.
    setConversationProfile: (conversationId, runProfile) =>
      conversations.operations.runConversationOperation(workspaceId, conversationId, () =>
        conversations.store.updateMetadata(workspaceId, conversationId, { runProfile }),
      ),
  })
  return { profiles, providerSwitch, pins }
}
