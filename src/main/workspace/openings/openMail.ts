/*
 * Builds the mail side of a workspace, from the mailboxes of each AI provider up to the tools that
 * conversations use. A router picks between the two sources, and a shared triage context joins it
 * with the store, the clock, the memories and the reasoner. Drafts, views and the routine are
 * built on that same context, so they work on the same state. The policy and the sources must be
 * open before, while tasks, set-up and routines are looked up at each use and may be absent.
 */
import { saveOutcome } from '../../../mail/attemptSave.ts'
import { MailConnectorReader } from '../../../mail/claude/MailConnectorReader.ts'
import { CodexMailSource } from '../../../mail/codex/CodexMailSource.ts'
import { MailSourceRouter } from '../../../mail/MailSourceRouter.ts'
import { ReplyDrafts } from '../../../mail/triage/drafts/ReplyDrafts.ts'
import { TaskEmailEvidence } from '../../../mail/triage/evidence/TaskEmailEvidence.ts'
import { EmailContextSelector } from '../../../mail/triage/judging/EmailContextSelector.ts'
import { EmailTriageReasoner } from '../../../mail/triage/judging/EmailTriageReasoner.ts'
import { EmailTriageRoutineHandler } from '../../../mail/triage/routine/EmailTriageRoutineHandler.ts'
import { emailTriageCheck } from '../../../mail/triage/routine/emailTriageCheck.ts'
import { EmailTriageStore } from '../../../mail/triage/state/EmailTriageStore.ts'
import type { TriageContext } from '../../../mail/triage/TriageContext.ts'
import { EmailTriageTools } from '../../../mail/triage/views/EmailTriageTools.ts'
import { TriageViews } from '../../../mail/triage/views/TriageViews.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMail {
  /** Reads the user's mailboxes and saves drafts there. */
  sources: MailSourceRouter
  /** What was read of the mail, for tasks, priorities and the set-up. */
  contextSources: TaskEmailEvidence
  /** The list of what deserves attention, and single threads. */
  views: TriageViews
  drafts: ReplyDrafts
  store: EmailTriageStore
}

/** The triage of e-mail. Without it no mail is read. */
export async function openMail(opening: WorkspaceOpening): Promise<WorkspaceMail> {
  const sources = openSources(opening)
  const context = openTriage(opening, sources)
  const { store, clock } = context
  const { governor } = opening.require('policy')
  const drafts = new ReplyDrafts({
    ...context,
    // The operation id is used as a run id here: the governor's receipt under it is turned into
    // the outcome of the save.
    async findDraftSave(operationId) {
      return saveOutcome(await governor.receiptForRun(operationId))
    },
  })
  const views = new TriageViews({
    ...context,
    findDraftSave: (operationId) => drafts.findDraftSave(operationId),
    // Without tasks the views get an empty object and not undefined, so they need no case of their
    // own for it.
    taskLinks: async (threadIds) =>
      (await opening.services.tasks?.service.emailTaskLinks(threadIds, 'full')) ?? {},
  })
  opening.onEnd(
    opening.routineWork.register('email-triage', {
      handler: new EmailTriageRoutineHandler({ ...context, freshStart: () => freshStart(opening) }),
      check: emailTriageCheck(store),
      // One account is enough: an empty list gives false, a list of one gives true. Without a
      // profile the background default counts, as it is at the time of the question.
      async isReadyForFirstRun(profile) {
        const { aiDefaults } = opening.application.shell
        const { accounts } = await sources.access(profile ?? aiDefaults.backgroundProfile)
        return accounts.length > 0
      },
    }),
  )
  offerTools(opening, views)
  const contextSources = new TaskEmailEvidence({ store, source: sources, clock })
  return { sources, contextSources, views, drafts, store }
}

/**
 * Opens the store and puts together what drafts, views and the routine share. The closing of the
 * store is registered at once, before anything else uses it.
 */
function openTriage(opening: WorkspaceOpening, source: MailSourceRouter): TriageContext {
  const { folder, manifest, application, signal, services } = opening
  const { desktop, memory, runtime, sendToWindow } = application
  const store = new EmailTriageStore(folder)
  opening.onEnd(() => store.close())
  // Looked up at each call, so a task service that opens after the mail is still found. Until then
  // the selector gets an empty page without a cursor. At most 100 tasks are asked for.
  const tasks = async () =>
    (await services.tasks?.service.ledger({ limit: 100 })) ?? { items: [], nextCursor: null }
  return {
    store,
    source,
    clock: desktop.clock,
    memories: new EmailContextSelector({ memory, tasks }),
    reasoner: new EmailTriageReasoner({
      registry: runtime.registry,
      workspacePath: folder,
      workspaceId: manifest.workspaceId,
    }),
    // Triage can still change something while the workspace closes. The window is then told
    // nothing more.
    changed() {
      if (!signal.aborted) sendToWindow('email.triage.changed', {})
    },
  }
}

/** When the user has begun without any history, older mail is left alone. */
async function freshStart({ services }: WorkspaceOpening) {
  // A window of 0 days gives the initial anchor, one of 30 days gives null. The strict comparison
  // matters, for without a set-up the window is undefined, and that must give null as well.
  const journey = await services.setup?.journey.state()
  return journey?.historyWindowDays === 0 ? journey.initialAnchor : null
}

/** Conversations see the mail, and may bring a thread along. */
function offerTools(opening: WorkspaceOpening, views: TriageViews) {
  const { runtime, conversations } = opening.application
  const tools = new EmailTriageTools({
    views,
    // The profile that the run really uses, found by its id. An unknown run gives undefined.
    profileOf: (runId) => runtime.registry.requestForRun(runId)?.runConfiguration?.effective,
    requestRefresh: () => opening.services.routines?.scheduler.requestRefresh('email-triage'),
  })
  opening.onEnd(runtime.tools.add(tools))
  // The port belongs to the application's conversations, which this opening doesn't own. It has to
  // be deleted at the end, or it would go on reading through the views of a closed workspace.
  conversations.ports.readMailThread = async (threadId, runProfile) =>
    (await views.detail(threadId, runProfile)).record.thread
  opening.onEnd(() => {
    delete conversations.ports.readMailThread
  })
}

function openSources(opening: WorkspaceOpening) {
  const { aiDefaults } = opening.application.shell
  // The provider is given as a function, so the router can ask for the current default and a
  // switch needs no new router.
  return new MailSourceRouter(
    [
      { providerId: 'anthropic', source: openClaudeMail(opening) },
      { providerId: 'openai', source: openCodexMail(opening) },
    ],
    () => aiDefaults.conversationProfile.providerId,
  )
}

function openClaudeMail(opening: WorkspaceOpening) {
  const { runtime, documents } = opening.application
  const { access } = opening.require('sources')
  const { governor } = opening.require('policy')
  return new MailConnectorReader({
    registry: runtime.registry,
    governor,
    workspaceId: opening.manifest.workspaceId,
    workspacePath: opening.folder,
    getAccess: () => access.listMailAccounts('anthropic'),
    // Lets the reader find out from the governor's records what became of an earlier save.
    recordedSave: (operationId) => governor.receiptForRun(operationId),
    convertMail: (html) => documents.reader.convertMail(html),
  })
}

function openCodexMail(opening: WorkspaceOpening) {
  const { documents } = opening.application
  const { access, calls } = opening.require('sources')
  const { governor } = opening.require('policy')
  return new CodexMailSource({
    // The list of accounts says sourceState where this source expects state. Only these two fields
    // are passed on.
    async getAccess() {
      const { accounts, sourceState } = await access.listMailAccounts('openai')
      return { accounts, state: sourceState }
    },
    // The signal is split off because callSource takes it as an argument of its own, so the call
    // holds only the request.
    async call({ signal, ...call }) {
      const { result } = await calls.callSource('openai', call, signal)
      return result
    },
    recordedSave: (operationId) => governor.receiptForRun(operationId),
    convertMail: (html) => documents.reader.convertMail(html),
  })
}
