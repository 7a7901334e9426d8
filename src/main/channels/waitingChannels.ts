/*
 * Answers channels that have no working service behind them, so that a request ends in a known
 * ProductError or an empty result. A table maps each channel to a function of the shell and the
 * request, and registerWaitingChannels registers every entry of it. Many entries share a refusal
 * built with refuse, wrapped in inWorkspace where a missing workspace must be reported first.
 * Runtime health and inspection instead build a descriptor from the AI defaults. The shell is read
 * only when a request comes, and nothing is remembered between requests.
 */
import type {
  RequestChannel,
  RequestOf,
  ResponseOf,
} from '../../shared/contract/ChannelContract.ts'
import { ProductError, type ProductErrorCode } from '../../shared/errors/ProductError.ts'
import { AiProviders } from '../../shared/records/aiProviders.ts'
import type { RuntimeDescriptor } from '../../shared/records/runtimeStatus.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

/**
 * Returns a function that throws instead of throwing itself, so the constants below can be built
 * while the module loads. Its return type never fits every response type, which lets one refusal
 * serve channels with quite different answers. It takes no parameters and so ignores the shell and
 * the request it is called with.
 */
const refuse = (code: ProductErrorCode, message: string) => (): never => {
  // Created per call, so the stack belongs to the request and not to the loading of the module.
  throw new ProductError(code, message)
}
/**
 * Puts a check for an open workspace before an answer. The answer gets no arguments, so a wrapped
 * entry cannot depend on the shell or the request; one that must, such as 'runtime.setup.inspect',
 * is written out in the table. The type of the answer passes through unchanged: never for a
 * refusal, the object type for an empty result.
 */
const inWorkspace =
  <T>(answer: () => T) =>
  ({ workspace }: ShellState) => {
    // Must come first. Otherwise a request without a workspace would be told, say, that its
    // conversation was not found, when the real reason is that no workspace is open.
    workspace.requireWorkspaceId()
    // Called for each request, so an empty result such as { turns: [] } is a new object every time
    // and a caller that changes it cannot affect the next answer.
    return answer()
  }

/**
 * Not wrapped in inWorkspace: its own message already names the workspace, and the shell is not
 * consulted.
 */
const noWorkspace = refuse('runtime-unavailable', 'Open a workspace first')
/**
 * Used as it stands by routine channels and by the refresh channels of the calendar, LinkedIn and
 * the working picture, which therefore answer the same with or without a workspace.
 */
const noRoutines = refuse('runtime-unavailable', 'Local routines are not ready')
/**
 * The same refusal behind the check, for the AI defaults and provider switch. Without a workspace
 * they report that; with one, that the routines are not ready.
 */
const routinesInWorkspace = inWorkspace(noRoutines)
/** The user's own choices are recorded with the routines before anything is changed. */
const noManualChoices = inWorkspace(refuse('runtime-unavailable', 'Local routines are not ready.'))
/**
 * Differs from noWorkspace only in the full stop. The two history channels that use it would
 * answer with another text if the constants were merged.
 */
const noHistory = refuse('runtime-unavailable', 'Open a workspace first.')
/**
 * Used bare for signing in, signing out, switching accounts and choosing a program, which can be
 * asked for before there is a workspace.
 */
const noAi = refuse(
  'runtime-unavailable',
  'The selected provider is unavailable. Choose an available provider to continue.',
)
/**
 * For work that runs inside a workspace, such as the catalogs, usage and starting a run: a missing
 * workspace is reported before the missing provider.
 */
const noAiInWorkspace = inWorkspace(noAi)
/**
 * Refuses choosing files and registering clipboard images. Releasing attachments is no error,
 * though: with nothing attached it answers { released: 0 }.
 */
const noAttachments = refuse('unsupported', 'Files cannot be attached yet.')
/**
 * Keeps in step with the conversation list, which answers empty here: no id can belong to a
 * conversation, so reading, renaming or archiving one ends in 'not-found'. Emptying the trash
 * names no conversation and answers a count of 0 instead.
 */
const noConversation = inWorkspace(refuse('not-found', 'Conversation not found'))
/**
 * For changing or guiding a queued message, as the queue itself answers { turns: [] }. Removing
 * one is not refused but answers { removed: false }, since the message is absent either way.
 */
const noQueuedMessage = inWorkspace(refuse('not-found', 'Queued message not found'))
/**
 * The list of import sources is empty, so a request to choose, list, preview or apply from one
 * finds nothing. Cancelling a batch answers { cancelled: false }, and undoing one is a 'conflict'.
 */
const noImportSource = inWorkspace(refuse('not-found', 'Conversation import source not found'))
const noDeliverables = inWorkspace(refuse('not-found', 'Workspace is not open.'))
/**
 * Also used for 'setup.messages.add', which changes the list of sources. The other two message
 * channels read mail and answer with noEmail.
 */
const noSources = refuse('runtime-unavailable', 'Open your workspace to select sources.')
/**
 * Shared by the working picture channels except its refresh, which is refused with noRoutines.
 */
const noPriorities = refuse('runtime-unavailable', 'Open your workspace to prepare your day.')
/**
 * For reading and opening the calendar; refreshing it is refused with noRoutines.
 */
const noCalendar = refuse('runtime-unavailable', 'Open a workspace to use Calendar.')
/**
 * Serves the triage, thread and draft channels, and also the search for messages and accounts
 * during set-up.
 */
const noEmail = inWorkspace(refuse('runtime-unavailable', 'Email triage is not ready.'))
/**
 * Its status and refresh channels use noRoutines instead, and so skip the check for a workspace.
 */
const noLinkedIn = inWorkspace(
  refuse('runtime-unavailable', 'Open a workspace to use LinkedIn Messages.'),
)
const noContentPulse = inWorkspace(
  refuse('runtime-unavailable', 'Open a workspace to use LinkedIn Diriruz Odero.'),
)
/**
 * Cancelling what is not running is an ordinary outcome and not an error, so the caller needs no
 * special handling. It is not wrapped, so it gives the same answer before a workspace is open.
 */
const nothingToCancel = () => ({ cancelled: false })

/**
 * Ties each answer to the request and response of its own channel, so a wrong shape or a misspelt
 * channel does not compile. Because entries are optional, the type does not notice a channel that
 * was left out; an entry can be removed without further changes here.
 */
type WaitingChannels = {
  [C in RequestChannel]?: (shell: ShellState, request: RequestOf<C>) => ResponseOf<C>
}

/**
 * The channels whose service does not exist yet. Each answers as it would if that service were
 * missing, or says truthfully that there is nothing. Whoever builds the service takes its channels
 * off this list.
 */
const waitingChannels: WaitingChannels = {
  'settings.aiDefaults.get': routinesInWorkspace,
  'settings.aiDefaults.apply': routinesInWorkspace,
  'settings.aiProvider.preview': routinesInWorkspace,
  'settings.aiProvider.switch': routinesInWorkspace,

  'value-metrics.catalog': noWorkspace,
  'value-metrics.query': noWorkspace,

  'dictation.prepare': refuse(
    'runtime-unavailable',
    'Local speech recognition is unavailable. Reinstall Tavrin to restore it.',
  ),
  'dictation.transcribe': refuse('cancelled', 'Dictation expired. Record your message again.'),
  'dictation.cancel': nothingToCancel,

  'workspace.communication.preview': noAiInWorkspace,
  'workspace.communication.preview.cancel': nothingToCancel,

  'library.query': noWorkspace,
  'library.read': noWorkspace,
  'library.preview': noWorkspace,
  'library.thumbnail': () => ({ dataUrl: null }),
  'library.open': noWorkspace,
  'library.reveal': noWorkspace,
  'library.move': noWorkspace,
  'library.trash': noWorkspace,
  'library.retry': noWorkspace,
  'library.chooseSource': noWorkspace,
  'library.import.inspect': noWorkspace,
  'library.import.start': noWorkspace,
  'library.import.override': noWorkspace,
  'library.import.latest': noWorkspace,
  'library.import.cancel': noWorkspace,
  'library.import.resume': noWorkspace,
  'library.import.exceptions': noWorkspace,
  'library.import.undo': noWorkspace,

  'health.current': noWorkspace,
  'health.run': noWorkspace,
  'health.cancel': noWorkspace,
  'health.query': noWorkspace,
  'health.finding': noWorkspace,
  'health.subject': noWorkspace,
  'health.cleanup': noWorkspace,
  'health.repair': noManualChoices,
  'health.resolve': noManualChoices,
  'health.repairs': noWorkspace,
  'health.undoRepair': noWorkspace,
  'health.adjudicate': noManualChoices,
  'health.exceptions': noWorkspace,
  'health.exception.create': noManualChoices,
  'health.exception.remove': noManualChoices,
  'health.export': noWorkspace,
  'health.exportPreview': noWorkspace,
  'health.assertions': noWorkspace,
  'health.activity': noWorkspace,

  'runtime.health': (shell) => unknownRuntime(shell).health,
  'runtime.setup.inspect': (shell, { providerId }) => unknownRuntime(shell, providerId),
  'runtime.setup.authenticate': noAi,
  'runtime.setup.authentication': () => ({ sessionId: null, phase: 'idle', canOpen: false }),
  'runtime.setup.signOut': noAi,
  'runtime.setup.switchAccount': noAi,
  'runtime.chooseExecutable': noAi,
  'runtime.modelCatalog': noAiInWorkspace,
  'runtime.skillCatalog': noAiInWorkspace,
  'runtime.usage': noAiInWorkspace,
  'runtime.start': noAiInWorkspace,
  'runtime.activeRuns': inWorkspace(() => ({ runs: [], capacity: 1 })),
  'runtime.cancel': inWorkspace(refuse('not-found', 'Active conversation run not found')),
  'runtime.interaction.respond': inWorkspace(refuse('not-found', 'Active conversation not found.')),
  'runtime.queue.list': inWorkspace(() => ({ turns: [] })),
  'runtime.queue.enqueue': noConversation,
  'runtime.queue.update': noQueuedMessage,
  'runtime.queue.remove': inWorkspace(() => ({ removed: false })),
  'runtime.queue.guide': noQueuedMessage,
  'runtime.queue.runNext': inWorkspace(refuse('not-found', 'No queued message to run')),
  'runtime.conversations.list': inWorkspace(() => ({ items: [], total: 0, nextCursor: null })),
  'runtime.conversations.sidebar': inWorkspace(() => ({ pinned: [], recent: [] })),
  'runtime.conversations.cancelQuery': nothingToCancel,
  'runtime.conversations.promptHistory': inWorkspace(() => ({ items: [] })),
  'runtime.conversations.read': noConversation,
  'runtime.conversations.readState': noConversation,
  'runtime.conversations.rename': noConversation,
  'runtime.conversations.pin': noConversation,
  'runtime.conversations.archive': noConversation,
  'runtime.conversations.trash': noConversation,
  'runtime.conversations.restore': noConversation,
  'runtime.conversations.emptyTrash': inWorkspace(() => ({ deletedCount: 0 })),
  'runtime.conversations.exportCatalog': inWorkspace(() => []),
  'runtime.conversations.export': inWorkspace(
    refuse(
      'conflict',
      'Some selected conversations are no longer available. Refresh the list and try again.',
    ),
  ),
  'runtime.conversations.cancelExport': nothingToCancel,
  'runtime.conversationImports.sources': () => [],
  'runtime.conversationImports.chooseTavExport': noImportSource,
  'runtime.conversationImports.chooseExport': noImportSource,
  'runtime.conversationImports.resolveLocator': noImportSource,
  'runtime.conversationImports.containers': noImportSource,
  'runtime.conversationImports.refresh': noImportSource,
  'runtime.conversationImports.list': noImportSource,
  'runtime.conversationImports.preview': noImportSource,
  'runtime.conversationImports.apply': noImportSource,
  'runtime.conversationImports.applyBatch': noImportSource,
  'runtime.conversationImports.cancelBatch': nothingToCancel,
  'runtime.conversationImports.undoBatch': inWorkspace(
    refuse('conflict', 'This import batch can no longer be undone'),
  ),
  'runtime.conversationImports.activity': inWorkspace(() => []),

  'conversation.artifact.open': noDeliverables,
  'conversation.artifact.preview': noDeliverables,
  'conversation.artifact.reveal': noDeliverables,
  'conversation.context.choose': noAttachments,
  'conversation.context.register-clipboard-images': noAttachments,
  'conversation.context.release': () => ({ released: 0 }),

  'connectors.status': noWorkspace,
  'connectors.catalog': noWorkspace,
  'connectors.authority.update': noWorkspace,
  'connectors.account.preference.update': noWorkspace,

  'policy.get': noWorkspace,
  'policy.update': noWorkspace,

  'setup.reminder.dismiss': noWorkspace,
  'setup.pause': noWorkspace,
  'setup.review.resume': noWorkspace,
  'setup.visit': noWorkspace,
  'setup.accounts.continue': noWorkspace,
  'setup.learning.start': noWorkspace,
  'setup.historyWindow.update': noWorkspace,
  'setup.job.retry': noWorkspace,
  'setup.partial': noWorkspace,
  'setup.handoff': noWorkspace,
  'setup.acknowledge': noWorkspace,
  'setup.tasks': noWorkspace,
  'setup.usage': noWorkspace,
  'setup.sources.list': noSources,
  'setup.sources.choose': noSources,
  'setup.sources.history': noSources,
  'setup.sources.remove': noSources,
  'setup.messages.accounts': noEmail,
  'setup.messages.search': noEmail,
  'setup.messages.add': noSources,

  'workingPicture.get': noPriorities,
  'workingPicture.evidence': noPriorities,
  'workingPicture.context': noPriorities,
  'workingPicture.addContext': noPriorities,
  'workingPicture.addPriority': noPriorities,
  'workingPicture.edit': noPriorities,
  'workingPicture.refresh': noRoutines,

  'routines.overview': noRoutines,
  'routines.queue': noRoutines,
  'routines.preference.update': noRoutines,
  'routines.runNow': noRoutines,
  'routines.retry': noRoutines,
  'routines.cancel': noRoutines,
  'routines.occurrence': noWorkspace,
  'routines.issue.dismiss': noWorkspace,
  'routines.tracking.reset': noRoutines,
  'routines.storage.status': noWorkspace,
  'routines.storage.recheck': noWorkspace,
  'routines.history': noWorkspace,
  'routines.history.inspect': noHistory,
  'routines.history.undo': noHistory,
  'routines.history.clear': noWorkspace,
  'routines.decisions': noRoutines,
  'routines.decision.resolve': noWorkspace,
  'routines.decision.undo': noWorkspace,
  'routines.decision.refresh': noWorkspace,
  'routines.decisions.prepare': noRoutines,
  'routines.decisions.apply': noWorkspace,
  'routines.decisions.undo': noWorkspace,

  'obligations.today': noWorkspace,
  'obligations.week': noWorkspace,
  'obligations.ledger': noWorkspace,
  'obligations.review.today': noWorkspace,
  'obligations.review.all': noWorkspace,
  'obligations.review.today.resolve': noWorkspace,
  'obligations.review.all.resolve': noWorkspace,
  'obligations.review.today.editAccept': noWorkspace,
  'obligations.review.all.editAccept': noWorkspace,
  'obligations.evidence.today': noWorkspace,
  'obligations.evidence.full': noWorkspace,
  'obligations.create': noWorkspace,
  'obligations.update': noWorkspace,
  'obligations.get': noWorkspace,
  'obligations.complete': noWorkspace,
  'obligations.reopen': noWorkspace,
  'obligations.dismiss': noWorkspace,
  'obligations.preferences.get': noWorkspace,
  'obligations.preferences.update': noWorkspace,
  'obligations.capture.status': noWorkspace,
  'obligations.capture.activity': () => [],

  'briefing.get': noWorkspace,
  'briefing.evidence': noWorkspace,
  'briefing.viewed': noWorkspace,

  'calendar.get': noCalendar,
  'calendar.refresh': noRoutines,
  'calendar.open': noCalendar,

  'email.triage.get': noEmail,
  'email.thread.get': noEmail,
  'email.thread.read': noEmail,
  'email.thread.dismiss': noEmail,
  'email.thread.open': noEmail,
  'email.draft.generate': noEmail,
  'email.draft.edit': noEmail,
  'email.draft.save': noEmail,

  'linkedin.get': noLinkedIn,
  'linkedin.status': noRoutines,
  'linkedin.configure': noLinkedIn,
  'linkedin.select': noLinkedIn,
  'linkedin.refresh': noRoutines,
  'linkedin.edit': noLinkedIn,
  'linkedin.open': noLinkedIn,
  'linkedin.content.get': noContentPulse,
  'linkedin.content.status': noRoutines,
  'linkedin.content.configure': noContentPulse,
  'linkedin.content.select': noContentPulse,
  'linkedin.content.refresh': noRoutines,
  'linkedin.content.clear': noContentPulse,
  'linkedin.content.export': noContentPulse,
  'linkedin.content.open': noContentPulse,
}

/**
 * Hands the shell itself to the answers, so they see the workspace and AI defaults as they are at
 * the time of the request, not at registration.
 */
export function registerWaitingChannels(register: RegisterChannel, shell: ShellState) {
  for (const [channel, answer] of Object.entries(waitingChannels)) {
    // Object.entries loses the link between a channel and its request type, hence the two casts.
    // They hold because the channel and its answer come from the same entry, whose pairing was
    // checked where the table was declared.
    register(channel as RequestChannel, (request) => answer(shell, request as never))
  }
}

/** What the settings show of a runtime that could not be checked. */
function unknownRuntime(
  { aiDefaults }: ShellState,
  providerId = aiDefaults.providerId,
): RuntimeDescriptor {
  // An id that is not in the list is no error: the answer keeps the id as asked and only the
  // display name falls back. 'runtime.health' passes no id, so the default parameter puts in the
  // selected provider; the same happens when an inspection leaves it out.
  const provider = AiProviders.find(({ id }) => id === providerId)
  // Nothing is checked, so the health is fixed and checkedAt is merely the time of the answer. The
  // path shown is the one chosen earlier: 'anthropic' has a field of its own, other providers are
  // looked up in the map, and one without an entry gives null.
  return {
    schemaVersion: 1,
    providerId,
    runtimeDisplayName: provider?.runtimeName ?? 'Claude Code',
    canChooseExecutable: true,
    canSignOut: false,
    canSwitchAccount: false,
    health: {
      status: 'unavailable',
      code: 'provider',
      message: 'Tavrin could not check the selected runtime.',
      executablePath:
        providerId === 'anthropic'
          ? aiDefaults.claudeExecutablePath
          : (aiDefaults.runtimeExecutablePaths[providerId] ?? null),
      version: null,
      checkedAt: new Date().toISOString(),
    },
  }
}
