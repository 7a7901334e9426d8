/*
 * Wires the recovery coordinator to the runtime probe, the account inspector, the reconciler and
 * the user's notifications, then hands it to those who need it. It becomes
 * `client.issues.recovery`, and if health is already open, its `beforeChoice` can be reached
 * through the health ports until the workspace ends. Probe and inspector share one way of looking
 * up accounts.
 */
import { isPaused } from '../../../routines/scheduler/waits.ts'
import type { RoutineStoreClient } from '../../../routines/store/RoutineStoreClient.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import { RecoveryCoordinator } from '../../../supervision/coordinator/RecoveryCoordinator.ts'
import { AccessInspector } from '../../../supervision/recovery/AccessInspector.ts'
import {
  isSupervisedWorkCurrent,
  RuntimeHealthProbe,
} from '../../../supervision/recovery/RuntimeHealthProbe.ts'
import type { RoutineWorkRegistry } from '../../../supervision/turn/RoutineWorkRegistry.ts'
import { inBackground } from '../../inBackground.ts'
import { readRoutinePolicy } from '../readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createReconciler } from './createReconciler.ts'
import { prepareSources } from './prepareSources.ts'

/** What makes failed routines good, and tells the user when it can't. */
export function createRecovery(
  opening: WorkspaceOpening,
  client: RoutineStoreClient,
  registry: RoutineWorkRegistry,
  buildVersion: string,
) {
  const { application, signal } = opening
  const { desktop, runtime, settings, routineNotifier } = application
  const { clock } = desktop
  const { records: store } = client
  // By default only what is known locally is used; with `refresh` set, `localOnly` turns false, so
  // the two can't contradict each other. The connectors are required at the call, not while this
  // is built.
  const catalog = ({ providerId }: RunProfile, refresh = false) =>
    opening
      .require('connectors')
      .connected.buildConnectorAccountCatalog({ providerId, refresh, localOnly: !refresh })
  const probe = new RuntimeHealthProbe({
    runtime: runtime.registry,
    // The work is read from the store again at each check, and an aborted workspace answers false
    // without reading.
    isCurrent: async (work) =>
      !signal.aborted &&
      isSupervisedWorkCurrent(work, await store.readSupervision('work', work.id)),
    catalog,
  })
  const recovery = new RecoveryCoordinator({
    store,
    clock,
    registry,
    buildVersion,
    effects: createReconciler(opening, store),
    sources: prepareSources(opening),
    probe: (work, stop) => probe.probe(work, stop),
    access: new AccessInspector({
      isConnected(profile) {
        try {
          // A connection that is missing and one whose lookup throws both count as not connected.
          return runtime.registry.connection(profile) !== undefined
        } catch {
          return false
        }
      },
      selectedAccount: (connection) => settings.selectedRuntimeAccount(connection),
      catalog,
      // Null stands both for no LinkedIn service and for no selected account.
      linkedInAccount: async () =>
        (await opening.services.linkedIn?.accounts.view())?.selectedAccount ?? null,
    }),
    isPaused: async (routineId) =>
      isPaused({ routineIds: [routineId] }, await readRoutinePolicy(opening)),
    notify: (occurrenceId) =>
      inBackground(
        routineNotifier.notify({
          title: 'Tavrin needs attention',
          body: 'Open Work for the required action.',
          occurrenceId,
        }),
        'routine.failed',
      ),
  })
  client.issues.recovery = recovery
  const ports = opening.services.health?.ports
  if (ports) {
    ports.choices = {
      // It is noted for the reliability report alone, and must not keep the user from an undo.
      beforeChoice: (choice) =>
        recovery
          .beforeChoice(choice)
          .catch((failure) => diagnostics.capture('routine.failed', failure)),
    }
    // Taken away at the end, so that health can't reach the coordinator of a closed workspace.
    opening.onEnd(() => {
      delete ports.choices
    })
  }
  return recovery
}
