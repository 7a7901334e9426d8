import { localDateContext } from '../../shared/localDateContext.ts'
import type { Dashboard } from '../../shared/records/dashboard.ts'
import { removeDashboardPanel } from '../../shared/records/dashboardLayout.ts'
import type { ShellState } from '../ShellState.ts'
import type { SettingsStore } from '../settings/SettingsStore.ts'
import type { WorkspaceLinkedIn } from '../workspace/openings/openLinkedIn.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  shell: ShellState
  settings: SettingsStore
}

export function registerDashboardChannels(register: RegisterChannel, { settings, shell }: Needs) {
  const { workspace } = shell

  register('dashboard.get', async () => {
    const dashboard = await settings.dashboard(workspace.requireWorkspaceId(), 'today')
    // Stored ones keep their place for the day when they are switched on again.
    const isOff = await findSwitchedOff(workspace.opening?.services.linkedIn, dashboard)
    return dashboard.panels
      .filter(({ panelType }) => isOff.has(panelType))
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

/**
 * The panels of LinkedIn that have nothing to show. Most dashboards have none of them. One whose
 * settings can't be read stays, and says so itself: it must not take the whole dashboard along.
 */
async function findSwitchedOff(linkedIn: WorkspaceLinkedIn | undefined, { panels }: Dashboard) {
  const isOff = new Set<string>()
  const services = {
    'linkedin-messages': linkedIn?.messages,
    'linkedin-content-pulse': linkedIn?.posts,
  }
  for (const [panelType, service] of Object.entries(services)) {
    if (!panels.some((panel) => panel.panelType === panelType)) continue
    if (!(await service?.isEnabled().catch(() => true))) isOff.add(panelType)
  }
  return isOff
}
