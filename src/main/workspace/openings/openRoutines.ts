/*
 * Puts together what lets routines run by themselves: the store with its gates, the registry of
 * works, the verifier and the scheduler with recovery, execution and metrics. Store and gates come
 * first, since the other parts are built on them. The gates prepare execution in the background,
 * while the scheduler is started separately, after a rest or when the user asks. Progress goes to
 * the set-up, changes of state go to the window, and both the gates and the store's client are
 * closed with the opening.
 */
import { repairRecoveryEvidence } from '../../../health/maintenance/repairRecoveryEvidence.ts'
import { EmailTriageIssues } from '../../../mail/triage/routine/EmailTriageIssues.ts'
import { OperatingMetricsRecorder } from '../../../routines/metrics/OperatingMetricsRecorder.ts'
import { ProcessResourceSampler } from '../../../routines/metrics/ProcessResourceSampler.ts'
import type { RoutineScheduler } from '../../../routines/scheduler/RoutineScheduler.ts'
import type { IssueEvidence } from '../../../routines/store/IssueReader.ts'
import { RoutinePreferencesFile } from '../../../routines/store/RoutinePreferencesFile.ts'
import { RoutineStorageGates } from '../../../routines/store/RoutineStorageGates.ts'
import { RoutineStoreClient } from '../../../routines/store/RoutineStoreClient.ts'
import { routineDatabasePath } from '../../../routines/store/routineDatabasePath.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { localDateContext } from '../../../shared/localDateContext.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { AiProviders } from '../../../shared/records/aiProviders.ts'
import { RoutineChangesView } from '../../../supervision/effects/RoutineChangesView.ts'
import { RoutineWorkRegistry } from '../../../supervision/turn/RoutineWorkRegistry.ts'
import { describeEnvironment } from '../../diagnostics/describeEnvironment.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createExecutor } from './createExecutor.ts'
import { createRecovery } from './createRecovery.ts'
import { createScheduler } from './createScheduler.ts'
import { createVerifier } from './createVerifier.ts'
import { reportOutcomes } from './reportOutcomes.ts'

/** The first pass goes through the whole memory, while the window still draws it. */
const restMs = 4000

export interface WorkspaceRoutines {
  /** What the routines must not lose. */
  client: RoutineStoreClient
  /**
   * Tells whether the storage can be used, and prepares it before routines execute.
   */
  gates: RoutineStorageGates
  scheduler: RoutineScheduler
  /** What runs have done, and how to undo it. */
  changes: RoutineChangesView
}

/** Comes last, for routines use everything else. Without it nothing happens by itself. */
export async function openRoutines(opening: WorkspaceOpening): Promise<WorkspaceRoutines> {
  const { client, gates } = openStore(opening)
  const { store } = client
  const { workspaceId } = opening.manifest
  const { application, clock, processes } = opening.application.desktop
  const { appVersion, buildId } = describeEnvironment(application)
  // Version and build in one string: version 1.2.0 with build 77 gives 1.2.0:77. Works, recovery
  // and metrics get the same one.
  const buildVersion = `${appVersion}:${buildId}`
  const verifier = createVerifier(opening, store)
  const works = new RoutineWorkRegistry({ store, clock, buildVersion, verifier })
  const sampler = new ProcessResourceSampler(processes)
  const scheduler = createScheduler(
    opening,
    { client, gates },
    {
      recovery: createRecovery(opening, client, works, buildVersion),
      execution: createExecutor(opening, store, works),
      savedWork: { inspect: (run) => works.inspectLocalContinuation(run) },
      metrics: new OperatingMetricsRecorder({ workspaceId, store, clock, sampler, buildVersion }),
    },
  )
  reportOutcomes(opening.application.maker, scheduler, store)
  opening.onEnd(
    scheduler.notices.on('progress', (event) => {
      // Gives nothing when there is no set-up or nothing to follow up, and then no background work
      // is begun.
      const followed = opening.services.setup?.journey.observeRoutineProgress(event)
      if (followed) inBackground(followed, 'setup.failed')
    }),
  )
  // Has to be set before execution is ensured below, or the gates could prepare without these
  // steps. The settings come first, so they are ready before completed runs are reconciled.
  gates.prepareExecution = async () => {
    // The window shows the settings also while routines are paused or can't run.
    await scheduler.prepareSettings()
    await works.reconcileCompletedRoots(workspaceId, store)
  }
  // Not awaited, so the workspace opens without waiting for the storage. Whoever gets the result
  // can't take the storage as ready yet.
  inBackground(gates.execution.ensure(), 'routine.failed')
  startAfterRest(opening, scheduler)
  return { client, gates, scheduler, changes: createChangesView(opening, store) }
}

/** The first pass waits, unless the user asks for a run and waits for it. */
function startAfterRest(opening: WorkspaceOpening, scheduler: RoutineScheduler) {
  const { application } = opening
  // Refers to waits, which is assigned further down. That works because end is called only after
  // both waits exist.
  const end = () => {
    for (const stop of waits) stop()
  }
  // Removes both waits before anything else, so it runs once. If the user asks after 1000 ms, the
  // timer for 4000 ms is stopped and doesn't begin a second time.
  const begin = () => {
    end()
    // Paused routines keep the scheduler from being started here, but the providers below are
    // reported to it all the same.
    if (!application.residentMode()?.routinesPaused) scheduler.start()
    // The user may have signed in elsewhere while Tavrin was closed.
    for (const { id } of AiProviders) scheduler.authorizationChanged({ providerId: id })
  }
  const waits = [
    application.desktop.clock.after(restMs, begin),
    scheduler.notices.on('asked', begin),
  ]
  // A workspace that closes during the rest must not start its scheduler afterwards.
  opening.onEnd(end)
}

/** What settles notices besides the runs of routines. */
function openRecoveryEvidence({ services, manifest, application }: WorkspaceOpening) {
  const { memory, desktop } = application
  const repairs = repairRecoveryEvidence({
    memory,
    clock: desktop.clock,
    // Looked up at each use, since the health service may be missing.
    tidy: () => services.health?.tidy,
  })
  const mail = new EmailTriageIssues(manifest.workspaceId, () => services.mail?.store)
  // Required makes both members compulsory, so leaving one out is a type error.
  const evidence: Required<NonNullable<IssueEvidence['recoveryEvidence']>> = {
    async completedTargets(issues, occurrences) {
      // Both are asked at the same time and their lists joined, so [a] and [b, c] give [a, b, c].
      // If one of them fails, the whole answer fails.
      const settled = await Promise.all([
        repairs.completedTargets(issues, occurrences),
        mail.completedTargets(issues),
      ])
      return settled.flat()
    },
    currentIssues: (issues) => mail.currentIssues(issues),
  }
  return evidence
}

function createChangesView(
  { application, manifest, signal }: WorkspaceOpening,
  store: RoutineStore,
) {
  const { memory, shell } = application
  return new RoutineChangesView({
    workspaceId: manifest.workspaceId,
    store,
    memory,
    // The signal comes first, so a closed workspace gives its abort reason and not the conflict.
    // After that a single entry in backupsUnderWay is enough to refuse, so that Undo doesn't
    // change the memory during a backup or restore.
    assertMayUndo() {
      signal.throwIfAborted()
      if (!shell.backupsUnderWay.size) return
      const message = 'Wait for the backup or restore to finish before Undo.'
      throw new ProductError('conflict', message)
    },
  })
}

function openStore(opening: WorkspaceOpening) {
  const { folder, signal, application, manifest } = opening
  const { desktop, deviceKey, sendToWindow, shell } = application
  const { workspaceId } = manifest
  const { services, clock } = desktop
  const { userData } = desktop.application.folders
  // Built on the user data folder, while the preferences below are built on the workspace folder.
  const databasePath = routineDatabasePath({ userData, workspaceId, deviceKey })
  const client = new RoutineStoreClient(
    { services, clock, databasePath },
    {
      // Client and gates need each other, and gates is declared only after the client. The client
      // must not call this while it is being constructed, for the name can't be used before its
      // declaration has run.
      onUnavailable: (failure) => gates.invalidate(failure),
      onRevision(change) {
        if (!signal.aborted) sendToWindow('routines.state.changed', { ...change, workspaceId })
      },
      today: () => localDateContext(clock.now(), shell.workspace.timezone()).localDate,
      recoveryEvidence: openRecoveryEvidence(opening),
    },
  )
  const gates: RoutineStorageGates = new RoutineStorageGates({
    workspaceId,
    clock,
    client,
    databasePath,
    preferences: new RoutinePreferencesFile(folder, deviceKey),
    changed(status) {
      if (signal.aborted) return
      sendToWindow('routines.storage.changed', status)
      // The set-up may have waited for the storage, so it is told each time this state is
      // reported.
      if (status.state === 'ready') opening.services.setup?.takeUp()
    },
  })
  // The gates close before the client is disposed of, so they no longer let work through to a
  // store that is going away.
  opening.onEnd(() => {
    gates.close()
    return client.dispose()
  })
  return { client, gates }
}
