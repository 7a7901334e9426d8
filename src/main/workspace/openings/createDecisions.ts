import type { HealthPorts } from '../../../health/HealthPorts.ts'
import { MaintenanceDecisionApplier } from '../../../health/maintenance/MaintenanceDecisionApplier.ts'
import { MaintenanceDecisionStore } from '../../../health/maintenance/MaintenanceDecisionStore.ts'
import { settleRecheck } from '../../../health/maintenance/settleRecheck.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceDecisions {
  store: MaintenanceDecisionStore
  applier: MaintenanceDecisionApplier
}

/** What memory reviews leave to the user. Reviews reach it through the ports. */
export function createDecisions(opening: WorkspaceOpening, ports: HealthPorts): WorkspaceDecisions {
  const { folder: workspace, manifest, signal, application } = opening
  const { desktop, memory, shell, sendToWindow } = application
  const { clock } = desktop
  const store = new MaintenanceDecisionStore({
    workspace,
    clock,
    today: () => localDateContext(clock.now(), shell.workspace.timezone()).localDate,
  })
  ports.decisions = Object.assign(store, {
    settleRecheck: settleRecheck.bind(null, { store, memory, clock }),
  })
  const applier = new MaintenanceDecisionApplier({
    workspaceId: manifest.workspaceId,
    ...{ memory, store, ports, signal },
    announce: (progress) => sendToWindow('routines.decisions.progress', progress),
  })
  return { store, applier }
}
