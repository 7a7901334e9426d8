/*
 * Maps what the screens ask about conversations, runs, queues, dictation, export and import to the
 * channels of the application. The functions mostly put their arguments into one request record
 * and return the promise of `invoke`, so failures reach the caller. The list and the sidebar go
 * through `cancellableQuery`, which gives them an operation id and ties it to a signal. Other work
 * that can be cancelled has a call of its own, which needs the id of the run, dictation, export or
 * batch.
 */
import type { RequestInput } from '../../../../shared/contract/ChannelContract.ts'
import { cancellableQuery } from './cancellableQuery.ts'
import { ask, type Field, invoke, send } from './requests.ts'

/**
 * Taken from the contract of the channel, so a change there shows up here when types are checked.
 */
type RunProfile = Field<'runtime.modelCatalog', 'profile'>
/**
 * Shared by preview and reveal. Opening an artifact takes its type from its own channel.
 */
type Reference = Field<'conversation.artifact.preview', 'reference'>

/** Conversations, the runs that answer them and the AI runtimes behind these. */
export const conversationRequests = {
  // No default is filled in here: without an argument `providerId` is sent as undefined.
  runtimeSetup: (providerId?: string) => invoke('runtime.setup.inspect', { providerId }),
  runtimeHealth: ask('runtime.health'),
  authenticateRuntime: (providerId?: string) =>
    invoke('runtime.setup.authenticate', { providerId }),
  signOutRuntime: (providerId?: string) => invoke('runtime.setup.signOut', { providerId }),
  switchRuntimeAccount: (providerId?: string) =>
    invoke('runtime.setup.switchAccount', { providerId }),
  // Uses the same channel as `controlRuntimeAuthentication`, but with a fixed action and no
  // session id.
  runtimeAuthentication: (providerId: string) =>
    invoke('runtime.setup.authentication', { providerId, action: 'inspect' }),
  // Needs the id of a session, and its type leaves out "inspect", which belongs to
  // `runtimeAuthentication`.
  controlRuntimeAuthentication: (
    providerId: string,
    sessionId: string,
    action: 'open' | 'copy' | 'cancel',
  ) => invoke('runtime.setup.authentication', { providerId, sessionId, action }),
  // A failure rejects here. `readModelCatalog` is the caller that turns it into null.
  runtimeModelCatalog: (profile: RunProfile) => invoke('runtime.modelCatalog', { profile }),
  runtimeSkillCatalog: (profile: RunProfile) => invoke('runtime.skillCatalog', { profile }),
  // Called without arguments it sends `refresh: false`, so asking the provider anew has to be
  // requested expressly.
  runtimeUsage: (refresh = false, profile?: RunProfile) =>
    invoke('runtime.usage', { refresh, profile }),
  // Shares its channel with `chooseClaudeExecutable`, which names no provider.
  chooseRuntimeExecutable: (providerId: string) =>
    invoke('runtime.chooseExecutable', { providerId }),
  chooseClaudeExecutable: ask('runtime.chooseExecutable'),
  // Run and request are both named, so the answers belong to one question within one run.
  respondToRuntimeInteraction: (
    runId: string,
    requestId: string,
    answers: Field<'runtime.interaction.respond', 'answers'>,
  ) => invoke('runtime.interaction.respond', { runId, requestId, answers }),

  // `prompt` is spread in last, so it wins even if the options object should carry a prompt at run
  // time that its type does not show.
  startRun: (prompt: string, options: Omit<RequestInput<'runtime.start'>, 'prompt'> = {}) =>
    invoke('runtime.start', { ...options, prompt }),
  activeConversationRuns: ask('runtime.activeRuns'),
  cancelRun: (runId: string) => invoke('runtime.cancel', { runId }),
  queuedConversationTurns: (conversationId: string) =>
    invoke('runtime.queue.list', { conversationId }),
  // As in `startRun`, the named arguments come after the options and override them.
  enqueueConversationTurn: (
    conversationId: string,
    prompt: string,
    options: Omit<RequestInput<'runtime.queue.enqueue'>, 'conversationId' | 'prompt'>,
  ) => invoke('runtime.queue.enqueue', { ...options, conversationId, prompt }),
  // A queued turn is changed, removed or used for guidance by its own id. Listing the queue and
  // running its next turn go by the conversation.
  updateQueuedConversationTurn: (turnId: string, prompt: string) =>
    invoke('runtime.queue.update', { turnId, prompt }),
  removeQueuedConversationTurn: (turnId: string) => invoke('runtime.queue.remove', { turnId }),
  guideConversationNow: (turnId: string) => invoke('runtime.queue.guide', { turnId }),
  runNextQueuedConversationTurn: (conversationId: string) =>
    invoke('runtime.queue.runNext', { conversationId }),

  // The new operation id follows the query, so it replaces one the query may hold. It must,
  // because the cancellation is sent under that new id. An aborted signal does not reject the
  // promise by itself: it settles as the request does, so callers should be ready for a late
  // answer.
  listConversations: (query: RequestInput<'runtime.conversations.list'>, signal?: AbortSignal) =>
    cancellableQuery(signal, (operationId) =>
      invoke('runtime.conversations.list', { ...query, operationId }),
    ),
  // Cancelled in the same way and through the same channel as the list. Without a signal it simply
  // runs to its end.
  conversationSidebar: (
    query: RequestInput<'runtime.conversations.sidebar'>,
    signal?: AbortSignal,
  ) =>
    cancellableQuery(signal, (operationId) =>
      invoke('runtime.conversations.sidebar', { ...query, operationId }),
    ),
  conversationPromptHistory: (limit = 100) =>
    invoke('runtime.conversations.promptHistory', { limit }),
  readConversation: (conversationId: string, page: Field<'runtime.conversations.read', 'page'>) =>
    invoke('runtime.conversations.read', { conversationId, page }),
  // One call serves both directions, as with pinning and archiving: true sets the state and false
  // takes it back.
  setConversationReadState: (conversationId: string, read: boolean) =>
    invoke('runtime.conversations.readState', { conversationId, read }),
  renameConversation: (conversationId: string, title: string) =>
    invoke('runtime.conversations.rename', { conversationId, title }),
  pinConversation: (conversationId: string, pinned: boolean) =>
    invoke('runtime.conversations.pin', { conversationId, pinned }),
  archiveConversation: (conversationId: string, archived: boolean) =>
    invoke('runtime.conversations.archive', { conversationId, archived }),
  trashConversation: (conversationId: string) =>
    invoke('runtime.conversations.trash', { conversationId }),
  restoreConversation: (conversationId: string) =>
    invoke('runtime.conversations.restore', { conversationId }),
  // The confirmation is filled in here and nobody is asked. A screen that wants the user's consent
  // has to get it before calling.
  emptyConversationTrash: () =>
    invoke('runtime.conversations.emptyTrash', { confirmation: 'empty-trash' }),

  chooseConversationContext: (kind: Field<'conversation.context.choose', 'kind'>) =>
    invoke('conversation.context.choose', { kind }),
  // Hands the files straight to `window.tav` and not through `invoke`. `ArrayLike` admits the
  // `FileList` of an input or a drop as well as an array.
  registerConversationFiles: (files: ArrayLike<File>) =>
    window.tav.registerConversationFiles(files),
  registerConversationClipboardImages: (maximumItems: number) =>
    invoke('conversation.context.register-clipboard-images', { maximumItems }),
  // Takes a list, so several references can be released with one request.
  releaseConversationContexts: (referenceIds: string[]) =>
    invoke('conversation.context.release', { referenceIds }),
  saveUnsentMessage: send('conversation.unsent.save'),
  // Null is a permitted id and is sent as it is, which differs from leaving the field out.
  unsentMessage: (conversationId: string | null) =>
    invoke('conversation.unsent.read', { conversationId }),
  copyConversationResponse: (text: string) => invoke('conversation.copyResponse', { text }),
  openConversationArtifact: (reference: Field<'conversation.artifact.open', 'reference'>) =>
    invoke('conversation.artifact.open', { reference }),
  previewConversationFile: (reference: Reference) =>
    invoke('conversation.artifact.preview', { reference }),
  revealConversationFile: (reference: Reference) =>
    invoke('conversation.artifact.reveal', { reference }),
  // The caller chooses the id and must use the same one in `cancelDictation`. It is thus known
  // before the preparation has answered.
  prepareDictation: (id: string) => invoke('dictation.prepare', { id }),
  transcribeDictation: send('dictation.transcribe'),
  cancelDictation: (id: string) => invoke('dictation.cancel', { id }),

  conversationExportCatalog: ask('runtime.conversations.exportCatalog'),
  // The caller brings the operation id, unlike with the list, because cancelling is a separate
  // call that must name the same export.
  exportConversations: (
    operationId: string,
    selection: Field<'runtime.conversations.export', 'selection'>,
  ) => invoke('runtime.conversations.export', { operationId, selection }),
  cancelConversationExport: (operationId: string) =>
    invoke('runtime.conversations.cancelExport', { operationId }),
  chooseTavConversationExport: ask('runtime.conversationImports.chooseTavExport'),
  conversationImportSources: ask('runtime.conversationImports.sources'),
  chooseConversationImportExport: ask('runtime.conversationImports.chooseExport'),
  conversationImportContainers: (sourceId: string) =>
    invoke('runtime.conversationImports.containers', { sourceId }),
  resolveConversationImportLocator: send('runtime.conversationImports.resolveLocator'),
  refreshConversationImports: (sourceId: string) =>
    invoke('runtime.conversationImports.refresh', { sourceId }),
  listConversationImports: send('runtime.conversationImports.list'),
  // A conversation is named by its source together with its id there. Applying takes the same
  // pair, so a previewed conversation can be applied with the same arguments.
  previewConversationImport: (sourceId: string, externalConversationId: string) =>
    invoke('runtime.conversationImports.preview', { sourceId, externalConversationId }),
  applyConversationImport: (sourceId: string, externalConversationId: string) =>
    invoke('runtime.conversationImports.apply', { sourceId, externalConversationId }),
  applyConversationImportBatch: send('runtime.conversationImports.applyBatch'),
  // Cancelling and undoing are separate requests on separate channels, both naming the batch by
  // its id.
  cancelConversationImportBatch: (batchId: string) =>
    invoke('runtime.conversationImports.cancelBatch', { batchId }),
  undoConversationImportBatch: (batchId: string) =>
    invoke('runtime.conversationImports.undoBatch', { batchId }),
  conversationImportActivity: ask('runtime.conversationImports.activity'),
}
