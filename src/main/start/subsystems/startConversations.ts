/*
 * Opens the conversation stores and builds around them what handles runs, attachments, unsent
 * messages, lists and transfers. The parts work on the same stores, and several of them on the
 * same `shared` object. The function also fills ports of the runtime, which has started before it:
 * events of a run go from there into RunEventSink, which tells the window, and the end of a run
 * goes on to the maker's usage events.
 */
import { AttachmentRegistry } from '../../../conversations/attachments/AttachmentRegistry.ts'
import { RequestAttachmentPreparer } from '../../../conversations/attachments/RequestAttachmentPreparer.ts'
import { Thumbnails } from '../../../conversations/attachments/Thumbnails.ts'
import { ConversationOperations } from '../../../conversations/ConversationOperations.ts'
import { loadCommunicationPreferences } from '../../../conversations/communication/loadCommunicationPreferences.ts'
import { ConversationLists } from '../../../conversations/lists/ConversationLists.ts'
import { ConversationOrganizer } from '../../../conversations/lists/ConversationOrganizer.ts'
import { ActiveConversationRuns } from '../../../conversations/runs/ActiveConversationRuns.ts'
import type { ConversationPorts } from '../../../conversations/runs/ConversationRuns.ts'
import { RunEventSink } from '../../../conversations/runs/RunEventSink.ts'
import { openConversationStores } from '../../../conversations/store/openConversationStores.ts'
import { ConversationTransferService } from '../../../conversations/transfer/ConversationTransferService.ts'
import { HistoryChangeGuard } from '../../../conversations/transfer/HistoryChangeGuard.ts'
import { UnsentMessages } from '../../../conversations/UnsentMessages.ts'
import type { EndOfRun } from '../../../shared/conversations/isEndOfRun.ts'
import type { ApplicationServices, Foundations } from '../../ApplicationServices.ts'
import type { MakerService } from '../../maker/MakerService.ts'

export type ApplicationConversations = Awaited<ReturnType<typeof startConversations>>

/** The user's conversations of every workspace. */
export async function startConversations({
  desktop,
  shutDown,
  userData,
  sendToWindow,
  memory,
  documents,
  runtime,
  maker,
}: Foundations & Pick<ApplicationServices, 'memory' | 'documents' | 'runtime' | 'maker'>) {
  const stores = openConversationStores(desktop.encryption, userData)
  shutDown.onEnd(() => stores.store.close())
  // One instance of each, for the event sink, the lists, the organizer and the callers alike. A
  // part with its own copy would not see the turns, runs or guards of the others.
  const shared = {
    ...stores,
    /** The turns of those who read a conversation, decide and then write. */
    operations: new ConversationOperations(),
    activeRuns: new ActiveConversationRuns(),
    historyGuard: new HistoryChangeGuard(),
    // With void the result of sending is dropped, so whoever changes a queue neither waits for the
    // window nor gets anything back.
    queueChanged: (conversationId: string) =>
      void sendToWindow('runtime.queue.changed', { conversationId }),
  }
  const runEvents = new RunEventSink({
    ...shared,
    sendToWindow: (notice) => void sendToWindow('runtime.event', notice),
  })
  const attachments = new AttachmentRegistry({
    memory,
    officeText: documents.officeText,
    thumbnails: new Thumbnails(desktop.images),
  })
  const unsentMessages = new UnsentMessages({ ...stores, attachments })
  shutDown.onEnd(() => unsentMessages.close())
  /** Whoever offers something to conversations puts it in when it opens, and takes it out at its end. */
  const ports: ConversationPorts = { attachments }
  const preparer = new RequestAttachmentPreparer(documents.reader)
  // These are set on the very object that startRuntime has handed to its runtimes. Putting a new
  // object in runtime.ports would leave the runtimes with the old one.
  runtime.ports.prepareAttachments = (given) => preparer.prepare(given)
  runtime.ports.communication = loadCommunicationPreferences
  runtime.ports.onEvent = (event) => runEvents.handleRunEvent(event)
  // Registered once for all runs; the first argument of the notice is not needed for the report.
  runEvents.notices.on('ended', (_, end) => reportOutcome(end, maker))
  return {
    ...shared,
    runNotices: runEvents.notices,
    attachments,
    unsentMessages,
    ports,
    lists: new ConversationLists(shared),
    organizer: new ConversationOrganizer(shared),
    transfers: new ConversationTransferService(stores.store),
  }
}

/**
 * A completed run gives two events, result.completed and feature.outcome. A cancelled one gives
 * none, since the user's own stop counts neither as success nor as failure. Any other end gives
 * one feature.outcome with the failure 'unknown', so the actual code is not passed on.
 */
function reportOutcome(end: EndOfRun, maker: MakerService) {
  // As const keeps the literal types; as plain strings these fields would lose them when they are
  // spread into the events.
  const report = { feature: 'conversations', mode: 'interactive' } as const
  if (end.type === 'completed') {
    maker.recordUsageEvent({ name: 'result.completed', ...report })
    maker.recordUsageEvent({ name: 'feature.outcome', ...report, outcome: 'completed' })
  } else if (end.code !== 'cancelled') {
    const failure = { outcome: 'failed', failure: 'unknown' } as const
    maker.recordUsageEvent({ name: 'feature.outcome', ...report, ...failure })
  }
}
