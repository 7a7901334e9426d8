/*
 * Builds the store of maintenance decisions and the applier that works on it, and publishes the
 * store on the shared health ports. The store comes first, because the port, the accepted changes
 * and the applier all hold that same instance. Recovery of earlier notes is awaited before the
 * applier exists, so no decision goes through it while recovery is still under way.
 */
import { join } from 'node:path'
import type { HealthPorts } from '../../../health/HealthPorts.ts'
import { AcceptedChanges } from '../../../health/maintenance/AcceptedChanges.ts'
import { MaintenanceDecisionApplier } from '../../../health/maintenance/MaintenanceDecisionApplier.ts'
import { MaintenanceDecisionStore } from '../../../health/maintenance/MaintenanceDecisionStore.ts'
import { settleRecheck } from '../../../health/maintenance/settleRecheck.ts'
import { ReviewChanges } from '../../../routines/memory/reviews/ReviewChanges.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceDecisions {
  store: MaintenanceDecisionStore
  applier: MaintenanceDecisionApplier
}

/** What memory reviews leave to the user. Reviews reach it through the ports. */
export async function createDecisions(
  opening: WorkspaceOpening,
  ports: HealthPorts,
): Promise<WorkspaceDecisions> {
  const { folder: workspace, manifest, signal, application } = opening
  const { desktop, deviceKey, memory, shell, sendToWindow } = application
  const { clock } = desktop
  const store = new MaintenanceDecisionStore({
    workspace,
    clock,
    // Worked out at each call, so a midnight or a new time zone is followed while the workspace
    // stays open.
    today: () => localDateContext(clock.now(), shell.workspace.timezone()).localDate,
  })
  // `Object.assign` extends the store itself and returns it, so the port and `store` are one
  // object.
  ports.decisions = Object.assign(store, {
    settleRecheck: settleRecheck.bind(null, { store, memory, clock }),
  })
  const notesFolder = join(workspace, productFolder, 'health', deviceKey)
  const notesPath = join(notesFolder, 'decision-under-way.jsonl')
  const changes = new AcceptedChanges({ memory, store, notesPath })
  // A failed recovery is captured, and the workspace still opens.
  await changes.recover().catch((failure) => diagnostics.capture('maintenance.failed', failure))
  const applier = new MaintenanceDecisionApplier({
    workspaceId: manifest.workspaceId,
    memory,
    store,
    changes,
    ports,
    signal,
    reviews: new ReviewChanges({ workspace, memory }),
    announce: (progress) => sendToWindow('routines.decisions.progress', progress),
  })
  return { store, applier }
}
