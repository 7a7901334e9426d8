/*
 * Builds the scheduler and connects it to what should make it look again: new health evidence, a
 * changed network, a changed account, or a read that succeeded in a conversation. Policy,
 * readiness and capacity are passed as functions, so each is judged when the scheduler asks.
 * Progress goes the other way, from the scheduler to the window.
 */
import { MaintenanceRefreshAdmission } from '../../../health/maintenance/MaintenanceRefreshAdmission.ts'
import { AdaptiveDemandPlanner } from '../../../routines/demand/AdaptiveDemandPlanner.ts'
import { DemandEvidenceSource } from '../../../routines/demand/DemandEvidenceSource.ts'
import type { OperatingMetricsRecorder } from '../../../routines/metrics/OperatingMetricsRecorder.ts'
import { ConnectivityMonitor } from '../../../routines/schedule/ConnectivityMonitor.ts'
import { RoutineScheduler } from '../../../routines/scheduler/RoutineScheduler.ts'
import type { SchedulerNeeds } from '../../../routines/scheduler/SchedulerNeeds.ts'
import type { RoutineStorageGates } from '../../../routines/store/RoutineStorageGates.ts'
import type { RoutineStoreClient } from '../../../routines/store/RoutineStoreClient.ts'
import type { CapacityPurpose } from '../../../runtime/registry/AiCapacityArbiter.ts'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import { sourceResourceOfRoutine } from '../../../shared/routines/sourceResourceOfRoutine.ts'
import { readRoutinePolicy } from '../readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createReadiness } from './createReadiness.ts'

interface Store {
  client: RoutineStoreClient
  gates: RoutineStorageGates
}

/** Starts nothing yet. */
export function createScheduler(
  opening: WorkspaceOpening,
  { client, gates }: Store,
  work: Pick<SchedulerNeeds, 'execution' | 'recovery' | 'savedWork'> & {
    /**
     * Read by the demand planner here, and passed on to the scheduler with the rest of `work`.
     */
    metrics: OperatingMetricsRecorder
  },
) {
  const { application, manifest, signal } = opening
  const { desktop, memory, shell, runtime, sendToWindow } = application
  const { workspaceId } = manifest
  const { clock, activity } = desktop
  const { aiDefaults, workspace } = shell
  const { health } = opening.services
  const setup = opening.services.setup?.routineWork
  const readiness = createReadiness(opening)
  const network = new ConnectivityMonitor({ clock, network: desktop.network })
  const { sources, calendar, mail } = opening.services
  const demand = new AdaptiveDemandPlanner({
    clock,
    isForeground: () => shell.isWindowInUse,
    evidence: new DemandEvidenceSource({
      metrics: work.metrics,
      ...(calendar && { calendar: calendar.refresh }),
      ...(mail && { mail: mail.views }),
      // Uses only what is known locally; without the sources service the list is empty.
      async briefingAccounts({ providerId }) {
        const options = { providerId, localOnly: true }
        const access = await sources?.access.resolveAllowedConnectorAccess(options)
        return access?.externalAccounts.map(({ externalAccountId }) => externalAccountId) ?? []
      },
    }),
  })
  const scheduler = new RoutineScheduler({
    workspaceId,
    clock,
    activity,
    network,
    timeZone: () => workspace.timezone(),
    store: client.store,
    issues: client.issues,
    storage: gates.execution,
    demand,
    ...work,
    policy: () => readRoutinePolicy(opening),
    // A run that names no profile takes the background profile as it is at that moment, the same
    // fallback as in `captureProfile` below. `onWanted` is passed on only if the caller gave one.
    admit: (run, onWanted) =>
      runtime.capacity.acquireRunCapacity(
        purposeOf(run),
        run.requestedProfile ?? aiDefaults.backgroundProfile,
        onWanted && { onWanted },
      ),
    captureProfile: (profile) =>
      runtime.registry.captureProfile(profile ?? aiDefaults.backgroundProfile),
    ...(setup && { setup }),
    isReady: (routineId, profile) => readiness.isReady(routineId, profile),
    isReadyForFirstRun: (routineId, profile) => readiness.isReadyForFirstRun(routineId, profile),
    // The daily tidy is answered by health itself, the others by their registered work. Null comes
    // back when health is not open, the routine is not registered, or its work has no
    // `pendingEvidence`.
    pendingEvidence: async (routineId) =>
      routineId === 'memory-tidy-daily'
        ? (health?.tidy.pendingWork() ?? null)
        : ((await opening.routineWork.work(routineId)?.pendingEvidence?.()) ?? null),
    ...(health && {
      recommendations: new MaintenanceRefreshAdmission({
        workspaceId,
        clock,
        memory,
        decisions: health.decisions.store,
        routines: client.store,
      }),
    }),
  })
  // Health gets a single function, not the scheduler, and loses it again when the workspace ends.
  if (health) {
    health.ports.scheduler = { evidenceChanged: () => scheduler.requestPass() }
    opening.onEnd(() => {
      delete health.ports.scheduler
    })
  }
  // The store is closed after it, since it ends what was made before it later.
  opening.onEnd(() => scheduler.close())
  opening.onEnd(network.onChange(() => scheduler.requestPass()))
  // A changed account concerns the whole provider, so no `accountKey` is given, unlike after a
  // successful read below.
  opening.onEnd(
    runtime.notices.on('accountChanged', (providerId) =>
      scheduler.authorizationChanged({ providerId }),
    ),
  )
  opening.onEnd(
    opening.require('policy').governor.watchReads({
      // What a conversation can read, a routine that was refused it can read again.
      readSucceeded({ mode, operation: { runtimeProviderId: providerId }, account }) {
        // Reads by routines are passed over, and so are reads without an account, as there would
        // be no key to report.
        if (mode !== 'interactive' || !account) return
        scheduler.authorizationChanged({ providerId, accountKey: account.externalAccountId })
      },
    }),
  )
  scheduler.notices.on('progress', (event) => {
    // Checked at each event, so progress that arrives after the workspace was aborted is not sent.
    if (!signal.aborted) sendToWindow('routines.progress', event)
  })
  return scheduler
}

/**
 * The set-up purpose needs a run of exactly one routine that has a source. A 'setup' run of two
 * routines therefore counts as 'scheduled-routine', while a 'manual' run is 'manual-maintenance'
 * whatever its routines are.
 */
function purposeOf({ trigger, routineIds }: RoutineOccurrence): CapacityPurpose {
  const readsSource = routineIds.length === 1 && sourceResourceOfRoutine(routineIds[0])
  if (trigger === 'setup' && readsSource) return 'setup-source'
  return trigger === 'manual' ? 'manual-maintenance' : 'scheduled-routine'
}
