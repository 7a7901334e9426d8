import { randomUUID } from 'node:crypto'
import { resolve } from 'node:path'
import type { SetupWork } from '../../../routines/scheduler/SchedulerNeeds.ts'
import { createSetupWork } from '../../../setup/createSetupWork.ts'
import { initialSetupJourney } from '../../../setup/initialSetupJourney.ts'
import { SetupJourneyCoordinator } from '../../../setup/SetupJourneyCoordinator.ts'
import { SetupStateStore } from '../../../setup/SetupStateStore.ts'
import { SetupEvidenceSource } from '../../../setup/sources/SetupEvidenceSource.ts'
import { SetupSourceQueue } from '../../../setup/sources/SetupSourceQueue.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { callTogether } from './callTogether.ts'
import { createSetupNeeds } from './createSetupNeeds.ts'

export interface WorkspaceSetup {
  journey: SetupJourneyCoordinator
  /** The documents, conversations and mails that the user has chosen to learn from. */
  sources: SetupSourceQueue
  /** What it means for routines. While it is missing, the set-up counts as finished for them. */
  routineWork?: SetupWork
  /** Goes on with what a quit has interrupted, as soon as routines can run. */
  takeUp(): void
}

/** Gets to know the user. Without it the workspace stays as it is. */
export async function openSetup(opening: WorkspaceOpening): Promise<WorkspaceSetup> {
  const { folder, created, manifest, services } = opening
  const sources = openSources(opening)
  const store = new SetupStateStore(folder)
  const journey = new SetupJourneyCoordinator({ ...createSetupNeeds(opening, sources), store })
  opening.onEnd(() => journey.close())
  opening.onEnd(() => sources.close())

  const now = new Date().toISOString()
  const first = initialSetupJourney(manifest.workspaceId, randomUUID(), now)
  const isNew = created || (await readSetupDraft(opening)) !== null
  // Whoever opens a workspace that was set up elsewhere is asked nothing.
  await store.initialize(isNew ? first : { ...first, existingWorkspace: true, dismissedAt: now })
  if (isNew) await journey.begin()
  if ((await journey.snapshot()).reviewPausedAt) {
    services.library?.queue.pause()
    await sources.pause()
  }
  if (services.taskCapture) {
    const setupEvidence = new SetupEvidenceSource({
      mail: () => services.mail?.contextSources,
      sources,
    })
    services.taskCapture.ports.setupEvidence = setupEvidence
  }
  opening.onEnd(lookForAccountsEarly(opening, journey))
  const takeUp = () => {
    // What nobody has started yet only waits.
    if (journey.latest?.initialAnchor) sources.resume()
    journey.resumeLearningStart()
  }
  return { journey, sources, routineWork: createSetupWork(journey), takeUp }
}

/** The first page's answers, while they wait for this workspace. */
export async function readSetupDraft({ folder, takesDraft, application }: WorkspaceOpening) {
  if (!takesDraft) return null
  try {
    const draft = await application.setupDraft.read()
    return draft && resolve(draft.workspacePath) === resolve(folder) ? draft : null
  } catch (failure) {
    diagnostics.capture('setup.failed', failure, { stage: 'storage' })
    return null
  }
}

/** The user is about to choose accounts, and finding them can take minutes. */
function lookForAccountsEarly(opening: WorkspaceOpening, journey: SetupJourneyCoordinator) {
  return opening.application.runtime.notices.on('accountChanged', (providerId) => {
    const { initialAnchor, existingWorkspace } = journey.latest ?? {}
    if (initialAnchor !== null || existingWorkspace) return
    const { connected } = opening.require('connectors')
    const found = connected.buildConnectorAccountCatalog({ providerId, refresh: true })
    inBackground(found, 'connector.failed')
  })
}

function openSources(opening: WorkspaceOpening) {
  const { folder, manifest, application, services, signal } = opening
  const { conversations, conversationImports, memory, sendToWindow } = application
  const announce = async () => {
    const journey = await services.setup?.journey.state()
    // It may be as before, but the window reads the sources for this event.
    if (journey && !signal.aborted) sendToWindow('setup.changed', journey)
  }
  countImports(opening)
  return new SetupSourceQueue({
    workspaceId: manifest.workspaceId,
    workspace: folder,
    library: () => services.library?.imports,
    conversations: { ...conversationImports, store: conversations.store },
    memory,
    documents: () => services.library?.transcripts,
    mail: () => services.mail?.contextSources,
    isReading: () => services.library?.queue.isRunning() ?? false,
    changed: callTogether(opening, announce),
    settled: async () => services.setup?.journey.evidenceSettled(),
  })
}

/** Notes all conversations that are imported, whoever has asked for it. */
function countImports(opening: WorkspaceOpening) {
  const { coordinator } = opening.application.conversationImports
  let count = 0
  let lastBatchId = ''
  const note = callTogether(opening, async () => {
    const imported = count
    count = 0
    const result = { kind: 'conversation-import', batchId: lastBatchId } as const
    await opening.services.setup?.journey.observeResult(result, imported)
  })
  opening.onEnd(
    coordinator.onProgress(({ phase, batchId, total }) => {
      if (phase !== 'complete') return
      count += total
      lastBatchId = batchId
      note()
    }),
  )
}
