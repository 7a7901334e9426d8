import type { DesktopTheme } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ResidentModeController } from '../resident/ResidentModeController.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import type { RegisterChannel } from './registerChannel.ts'
import { inWorkspace, noRoutines, registerWaiting } from './waiting.ts'

interface Needs {
  shell: ShellState
  settings: SettingsStore
  theme: DesktopTheme
  /** Null until the application has started. */
  residentMode: () => Pick<ResidentModeController, 'read' | 'update' | 'openLoginSettings'> | null
}

const routinesInWorkspace = inWorkspace(noRoutines)

export function registerSettingsChannels(register: RegisterChannel, needs: Needs) {
  registerWindowSettings(register, needs)
  registerResidentMode(register, needs)
  registerWaiting(register, needs.shell, {
    'settings.aiDefaults.get': routinesInWorkspace,
    'settings.aiDefaults.apply': routinesInWorkspace,
    'settings.aiProvider.preview': routinesInWorkspace,
    'settings.aiProvider.switch': routinesInWorkspace,
  })
}

function registerWindowSettings(register: RegisterChannel, needs: Needs) {
  const { settings, shell, theme } = needs
  const { aiDefaults, workspace } = shell

  register('settings.get', async () => {
    const stored = await settings.read()
    const workspaceId = workspace.id
    const ownProfile = workspaceId === null ? null : stored.conversationProfiles[workspaceId]
    return {
      ...stored,
      selectedRuntimeProviderId: aiDefaults.providerId,
      backgroundDefaultProfile: aiDefaults.backgroundProfile,
      conversationDefaultProfile: ownProfile ?? aiDefaults.conversationProfile,
    }
  })

  register('settings.update', async (update) => {
    const { backgroundDefaultProfile, conversationDefaultProfile, ...fields } = update
    const workspaceId = workspace.id
    if (conversationDefaultProfile && !workspaceId) {
      throw new ProductError(
        'runtime-unavailable',
        'Open a workspace before changing its conversation default',
      )
    }
    await settings.update(({ backgroundProfiles, conversationProfiles }) => {
      if (!workspaceId) return fields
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
    if (providerId && workspace.id) aiDefaults.providerId = providerId
    else if (providerId) aiDefaults.chooseProvider(providerId)
    if (conversationDefaultProfile) aiDefaults.conversationProfile = conversationDefaultProfile
    if (backgroundDefaultProfile) aiDefaults.backgroundProfile = backgroundDefaultProfile
    if (claudeExecutablePath !== undefined) aiDefaults.claudeExecutablePath = claudeExecutablePath
    if (runtimeExecutablePaths) aiDefaults.runtimeExecutablePaths = runtimeExecutablePaths
    if (appearance) theme.setSource(appearance)
    return { saved: true }
  })
}

function registerResidentMode(register: RegisterChannel, { residentMode }: Needs) {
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
