import { localDateContext } from '../../shared/localDateContext.ts'
import { removeDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  settings: SettingsStore
}

export function registerDashboardChannels(register: RegisterChannel, { settings, shell }: Needs) {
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
    localDateContext(new Date(), workspace.require('memory').timezones.current()),
  )
}
