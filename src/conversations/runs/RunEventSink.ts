/*
 * Takes each run event along up to three ways: to the window, at a pace that joins streamed
 * fragments; to the store, if the run belongs to an active conversation; and, when the run ends,
 * to the listeners for ended runs. The active runs are shared state: they say which conversation
 * an event belongs to and whether a guided message is to replace the answer. Handling is
 * synchronous, and disk work goes on behind it, with failures recorded and not thrown.
 */
import { type EndOfRun, isEndOfRun } from '../../shared/conversations/isEndOfRun.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { Notices } from '../../shared/Notices.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { RunEvent, RunEventNotice } from '../../shared/records/runs.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ConversationStore } from '../store/ConversationStore.ts'
import type { ActiveConversationRuns, ConversationRun } from './ActiveConversationRuns.ts'
import { recordProviderSession } from './providerSessions.ts'
import { StreamPace } from './StreamPace.ts'

interface Needs {
  store: ConversationStore
  operations: ConversationOperations
  activeRuns: ActiveConversationRuns
  sendToWindow(notice: RunEventNotice): void
}

interface RunNotices {
  /** A conversation may go on. The guided message, if any, is the queued one that takes over. */
  ended(run: ConversationRun, end: EndOfRun, guidedMessageId: string | null): void
}

/** Gets every event of every AI run: shows it in the window, and keeps it if it is a conversation's. */
export class RunEventSink {
  readonly notices = new Notices<RunNotices>()
  #needs: Needs
  #window: StreamPace

  constructor(needs: Needs) {
    this.#needs = needs
    this.#window = new StreamPace(needs.sendToWindow)
  }

  /** The window and the next run never wait for the disk. */
  handleRunEvent(given: RunEvent) {
    const { activeRuns } = this.#needs
    // Looked up first, together with the guided message, because a run that has ended below is no
    // longer found.
    const run = activeRuns.find(given.runId)
    const guidedMessageId = activeRuns.guidedMessage(given.runId)
    // Only a failure is renamed. An answer that completed before it could be stopped keeps its
    // real end.
    const event = guidedMessageId && given.type === 'failed' ? redirected(given) : given
    if (isForWindow(event)) {
      this.#window.pass({ event, conversationId: run?.conversationId ?? null })
    }
    // Runs outside a conversation stop here, as does a second end of the same run.
    if (!run) return
    this.#keep(run, event)
    if (!isEndOfRun(event)) return
    // Must come before the notice: a listener may start the next message, and this run must not
    // count as active by then.
    activeRuns.end(run.runId)
    this.notices.emit('ended', run, event, guidedMessageId)
  }

  #keep(run: ConversationRun, event: RunEvent) {
    const { store, activeRuns } = this.#needs
    store.appendRunEvent(run.workspaceId, run.conversationId, event).catch(recordStorageFailure)
    if (event.type === 'session')
      this.#keepSession(run, event.sessionId).catch(recordStorageFailure)
    // Remembered so that the user's answer can be matched with its question later.
    if (event.type === 'interaction' && event.state === 'pending') {
      activeRuns.ask(run.runId, event.requestId, event.questions)
    }
  }

  #keepSession({ workspaceId, conversationId, profile, runId }: ConversationRun, session: string) {
    const { store, operations } = this.#needs
    // The sessions are read and written back within one operation, as the new list is built from
    // the stored one.
    return operations.runConversationOperation(workspaceId, conversationId, async () => {
      const conversation = await store.describe(workspaceId, conversationId)
      // The conversation may be gone by now; then there is nothing to keep the session in.
      if (!conversation) return
      const { metadata } = conversation
      const providerSessions = recordProviderSession(metadata, profile, session, runId)
      await store.updateMetadata(workspaceId, conversationId, { providerSessions })
    })
  }
}

/** Of these the window shows how they ended. */
const shownAtTheirEnd = new Set<RunMode>([
  'import-review',
  'health-adjudication',
  'library-analysis',
  'daily-briefing',
  'linkedin-review',
  'linkedin-content-review',
  'email-triage',
  'calendar-refresh',
  'email-draft-save',
])

/**
 * An interactive run shows each event, a listed mode only its end, and other modes nothing.
 */
function isForWindow(event: RunEvent) {
  return event.mode === 'interactive' || (isEndOfRun(event) && shownAtTheirEnd.has(event.mode))
}

/** The user has replaced the response, which is no failure. */
function redirected(event: Extract<RunEvent, { type: 'failed' }>): RunEvent {
  // Replaces code, message and recoverability; the rest, such as the run id, stays as it was.
  const message = 'Response redirected to your guided message.'
  return { ...event, code: 'redirected', message, recoverable: false }
}
