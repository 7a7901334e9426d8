import type { DesktopOpener, DesktopTheme } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { localDateContext } from '../../shared/localDateContext.ts'
import { removeDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import type { ResidentModeController } from '../resident/ResidentModeController.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import type { RegisterChannel } from './registerChannel.ts'

export interface SettingsChannelNeeds {
  shell: ShellState
  settings: SettingsStore
  theme: DesktopTheme
  opener: Pick<DesktopOpener, 'openLink'>
  /** Null until the application has started. */
  residentMode: () => Pick<ResidentModeController, 'read' | 'update' | 'openLoginSettings'> | null
}

export function registerSettingsChannels(register: RegisterChannel, needs: SettingsChannelNeeds) {
  registerWindowSettings(register, needs)
  registerResidentMode(register, needs)
  registerDashboard(register, needs)

  register('external.open', async ({ target }) => {
    await needs.opener.openLink(providerPages[target])
    return { opened: true }
  })
}

const providerPages = {
  'anthropic-install': 'https://claude.ai/download',
  'openai-install': 'https://developers.openai.com/codex/cli',
  'openai-connectors': 'https://chatgpt.com/#settings/Connectors',
  'connector-setup': 'https://claude.ai/settings/connectors',
}

function registerWindowSettings(register: RegisterChannel, needs: SettingsChannelNeeds) {
  const { settings, shell, theme } = needs
  const { aiDefaults, workspace } = shell
  const openWorkspaceId = () => (workspace.isOpen ? workspace.id : null)

  register('settings.get', async () => {
    const stored = await settings.read()
    const workspaceId = openWorkspaceId()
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
    const workspaceId = openWorkspaceId()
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
    if (providerId && openWorkspaceId()) aiDefaults.providerId = providerId
    else if (providerId) aiDefaults.chooseProvider(providerId)
    if (conversationDefaultProfile) aiDefaults.conversationProfile = conversationDefaultProfile
    if (backgroundDefaultProfile) aiDefaults.backgroundProfile = backgroundDefaultProfile
    if (claudeExecutablePath !== undefined) aiDefaults.claudeExecutablePath = claudeExecutablePath
    if (runtimeExecutablePaths) aiDefaults.runtimeExecutablePaths = runtimeExecutablePaths
    if (appearance) theme.setSource(appearance)
    return { saved: true }
  })
}

function registerResidentMode(register: RegisterChannel, { residentMode }: SettingsChannelNeeds) {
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

function registerDashboard(register: RegisterChannel, { settings, shell }: SettingsChannelNeeds) {
  const { workspace } = shell

  register('dashboard.get', async () => {
    const dashboard = await settings.dashboard(workspace.requireWorkspaceId(), 'today')
    // They can't be switched on yet. Stored ones keep their place for the day when they can.
    return dashboard.panels
      .filter(({ panelType }) => /^linkedin-/.test(panelType))
      .reduce((shown, { instanceId }) => removeDashboardPanel(shown, instanceId), dashboard)
  })
  register('dashboard.save', ({ dashboard }) =>
    settings.saveDashboard(workspace.requireWorkspaceId(), dashboard),
  )
  register('dashboard.reset', () =>
    settings.resetDashboard(workspace.requireWorkspaceId(), 'today'),
  )
  register('dashboard.context.get', () =>
    localDateContext(new Date(), workspace.requireTimezones().current()),
  )
}
