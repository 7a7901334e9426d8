/*
 * Registers the settings channels in three groups: general settings, the resident mode and the AI
 * defaults of the open workspace. General settings live twice, in the stored settings and in the
 * shell's aiDefaults, so an update is written to the store first and then carried over to the
 * running application. The AI default and provider channels work on the runtime of the open
 * workspace instead, and their changes wait their turn among the conversation operations.
 */
import type { DesktopTheme } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { ResidentModeController } from '../resident/ResidentModeController.ts'
import type { RegisterChannel } from './registerChannel.ts'

type Needs = Pick<
  ApplicationServices,
  'shell' | 'settings' | 'runtime' | 'conversations' | 'sendToWindow'
> & {
  theme: DesktopTheme
  /** Null until the application has started. */
  residentMode: () => Pick<ResidentModeController, 'read' | 'update' | 'openLoginSettings'> | null
}

export function registerSettingsChannels(register: RegisterChannel, needs: Needs) {
  registerWindowSettings(register, needs)
  registerResidentMode(register, needs)
  registerAiDefaults(register, needs)
}

function registerWindowSettings(register: RegisterChannel, needs: Needs) {
  const { settings, shell, theme, runtime } = needs
  const { aiDefaults, workspace } = shell

  register('settings.get', async () => {
    const stored = await settings.read()
    const workspaceId = workspace.id
    // A workspace without an entry of its own gives undefined and no workspace gives null; both
    // fall back to the default in memory below.
    const ownProfile = workspaceId === null ? null : stored.conversationProfiles[workspaceId]
    return {
      ...stored,
      selectedRuntimeProviderId: aiDefaults.providerId,
      backgroundDefaultProfile: aiDefaults.backgroundProfile,
      conversationDefaultProfile: ownProfile ?? aiDefaults.conversationProfile,
    }
  })

  register('settings.update', async (update) => {
    // The two profiles are taken out because they are stored in maps keyed by workspace id, while
    // the other fields are saved under their own names.
    const { backgroundDefaultProfile, conversationDefaultProfile, ...fields } = update
    const workspaceId = workspace.id
    // Thrown before the save, so none of the other fields in the same update are stored either.
    if (conversationDefaultProfile && !workspaceId) {
      throw new ProductError(
        'runtime-unavailable',
        'Open a workspace before changing its conversation default',
      )
    }
    await settings.update(({ backgroundProfiles, conversationProfiles }) => {
      if (!workspaceId) return fields
      // Stays undefined when the update has no such profile, and spreading undefined adds nothing.
      // With workspace w1 and profile p, a stored { w0: a } becomes { w0: a, w1: p }.
      const background = backgroundDefaultProfile && { [workspaceId]: backgroundDefaultProfile }
      const talk = conversationDefaultProfile && { [workspaceId]: conversationDefaultProfile }
      return {
        ...fields,
        backgroundProfiles: { ...backgroundProfiles, ...background },
        conversationProfiles: { ...conversationProfiles, ...talk },
      }
    })

    // Only now: what could not be saved must not seem to hold until the next start.
    const { appearance, claudeExecutablePath, runtimeExecutablePaths } = fields
    const providerId = fields.selectedRuntimeProviderId
    // With a workspace open only the id changes here; without one the choice goes through
    // chooseProvider.
    if (providerId && workspace.id) aiDefaults.providerId = providerId
    else if (providerId) aiDefaults.chooseProvider(providerId)
    if (conversationDefaultProfile) aiDefaults.conversationProfile = conversationDefaultProfile
    if (backgroundDefaultProfile) aiDefaults.backgroundProfile = backgroundDefaultProfile
    // Compared with undefined, so that a falsy value sent on purpose is still applied.
    if (claudeExecutablePath !== undefined) aiDefaults.claudeExecutablePath = claudeExecutablePath
    if (runtimeExecutablePaths) aiDefaults.runtimeExecutablePaths = runtimeExecutablePaths
    // The next work starts with the new programs.
    if (claudeExecutablePath !== undefined || runtimeExecutablePaths) runtime.registry.dispose()
    if (appearance) theme.setSource(appearance)
    return { saved: true }
  })
}

/** In turn with new conversations, so that none of them misses the change. */
function registerAiDefaults(
  register: RegisterChannel,
  { shell, conversations, sendToWindow }: Needs,
) {
  const { workspace, aiDefaults } = shell
  const inTurn = <T>(work: () => Promise<T>) => conversations.operations.runWorkspaceOperation(work)
  // Accepts only the id in the manifest of the open workspace. Preview and switch call it inside
  // inTurn, so the check is made when their turn comes: a request that waited while another
  // workspace was opened is refused with 'conflict'.
  const switchOf = (workspaceId: string) => {
    if (workspaceId === workspace.require('memory').manifest.workspaceId) {
      return workspace.require('runtime').providerSwitch
    }
    throw new ProductError('conflict', 'Return to the selected workspace before switching AI.')
  }

  // Reading does not go through inTurn, so it need not wait for operations already queued.
  register('settings.aiDefaults.get', () => workspace.require('runtime').profiles.read())
  register('settings.aiDefaults.apply', (update) =>
    inTurn(() => workspace.require('runtime').profiles.apply(update)),
  )
  register('settings.aiProvider.preview', ({ workspaceId, profile }) =>
    inTurn(() => switchOf(workspaceId).preview(profile)),
  )
  register('settings.aiProvider.switch', ({ workspaceId, profile }) =>
    inTurn(async () => {
      const result = await switchOf(workspaceId).apply(profile)
      // Counted and announced only once apply has succeeded; if it throws, the window hears of no
      // change.
      aiDefaults.switches++
      sendToWindow('settings.aiProvider.changed', { workspaceId, state: result.state })
      return result
    }),
  )
}

function registerResidentMode(register: RegisterChannel, { residentMode }: Needs) {
  // The controller is asked for on each request, so the channels can be registered before it
  // exists.
  const requireResidentMode = () => {
    const mode = residentMode()
    if (mode) return mode
    throw new ProductError('runtime-unavailable', 'Background settings are not ready.')
  }

  register('settings.background.get', () => requireResidentMode().read())
  register('settings.background.update', (preferences) => requireResidentMode().update(preferences))
  register('settings.background.loginSettings', async () => {
    await requireResidentMode().openLoginSettings()
    return { opened: true }
  })
}
