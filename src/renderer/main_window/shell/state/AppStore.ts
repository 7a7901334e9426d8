import { create } from 'zustand'
import { isFragment } from '../../../../shared/conversations/joinFragments.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'
import type { ActiveRun, RunEvent, RunEventNotice } from '../../../../shared/records/runs.ts'
import type { MemoryChange } from '../../../../shared/records/workspaceEvents.ts'
import type { WorkspaceManifest } from '../../../../shared/records/workspaceManifest.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeError } from '../client/bridgeErrors.ts'
import { applyRunEventToActiveRuns, mergeActiveConversationRuns } from './activeConversationRuns.ts'
import { addFragment, type StreamedMessage } from './streamedMessages.ts'

const keptRunEvents = 5000

interface AppState {
  workspacePath: string | null
  manifest: WorkspaceManifest | null
  /** Why the open workspace can't be reached at the moment. */
  workspaceFailure: string | null
  /** By title. Only the projects until a screen needs more: a day does with them. */
  documents: MemorySummary[]
  /** `documents` are all of the memory's. */
  hasAllDocuments: boolean
  /** From the first screen that needs all of them on. */
  needsAllDocuments: boolean
  /** The memory document whose drawer is open. */
  selectedId: string | null
  /** The documents from which links led to the open one, the last one at the end. */
  trail: string[]
  /** The latest ones, oldest first, without the fragments of streamed messages. */
  runEvents: RunEvent[]
  /** The latest ones, oldest first. */
  streamedMessages: StreamedMessage[]
  activeConversationRuns: ActiveRun[]
  conversationRunCapacity: number
  /** Raised to make the lists of conversations read again. */
  conversationLibraryRevision: number
  /** The list of documents is being read. */
  loading: boolean
  /** Why the list of documents is missing, or no longer the present one. */
  listFailure: string | null
  /** What the banner of the shell says. */
  error: string | null

  setWorkspace(path: string, manifest: WorkspaceManifest): void
  loseWorkspace(failure: string): void
  /** Never fails: a banner says what went wrong, and the last list stays. */
  loadDocuments(needsAll?: boolean): Promise<void>
  select(documentId: string | null): void
  /** Opens a document from a link in the open one. */
  followLink(documentId: string): void
  /** Goes back to the document from which the last link led here. */
  stepBack(): void
  /** Reads one document in full and brings its entry in the list up to date. */
  refreshDocument(documentId: string): Promise<MemoryDocument>
  applyMemoryChanges(changes: MemoryChange[]): void
  appendRunEvent(notice: RunEventNotice): void
  setActiveConversationRuns(runs: ActiveRun[], capacity: number): void
  registerActiveConversationRun(run: ActiveRun): void
  invalidateConversationLibrary(): void
  setError(error: string | null): void
}

/** What the whole window shares about the open workspace. Screens select single fields. */
export const useAppStore = create<AppState>()((set, get) => ({
  workspacePath: null,
  manifest: null,
  workspaceFailure: null,
  documents: [],
  hasAllDocuments: false,
  needsAllDocuments: false,
  selectedId: null,
  trail: [],
  runEvents: [],
  streamedMessages: [],
  activeConversationRuns: [],
  conversationRunCapacity: 4,
  conversationLibraryRevision: 0,
  loading: false,
  listFailure: null,
  error: null,

  setWorkspace: (workspacePath, manifest) =>
    set(({ manifest: known }) => ({
      workspacePath,
      workspaceFailure: null,
      // It is read again at each change; what the screens derive from it must not begin anew.
      manifest: JSON.stringify(known) === JSON.stringify(manifest) ? known : manifest,
    })),

  loseWorkspace: (workspaceFailure) => set({ workspaceFailure }),

  async loadDocuments(needsAll = false) {
    const isAll = needsAll || get().needsAllDocuments
    set({ loading: true, needsAllDocuments: isAll })
    try {
      const documents = await BridgeClient.listMemory(isAll ? undefined : 'project')
      // Otherwise a screen has asked for all of them meanwhile.
      if (isAll === get().needsAllDocuments)
        set({ documents, hasAllDocuments: isAll, listFailure: null })
    } catch (error) {
      set({ listFailure: describeError(error) })
    }
    set({ loading: false })
  },

  select: (selectedId) => set({ selectedId, trail: [] }),

  followLink: (documentId) =>
    set(({ selectedId, trail }) =>
      selectedId === null || selectedId === documentId
        ? { selectedId: documentId }
        : { selectedId: documentId, trail: [...trail, selectedId] },
    ),

  stepBack: () =>
    set(({ trail }) => ({ selectedId: trail.at(-1) ?? null, trail: trail.slice(0, -1) })),

  async refreshDocument(documentId) {
    const document = await BridgeClient.readMemory(documentId)
    const { documents, applyMemoryChanges } = get()
    const listed = documents.find(({ id }) => id === documentId)
    // Another list makes every screen go through all documents again, and most are only opened.
    if (listed && (listed.revision !== document.revision || listed.path !== document.path))
      applyMemoryChanges([{ type: 'changed', document: toMemorySummary(document) }])
    return document
  },

  applyMemoryChanges: (news) =>
    set(({ documents, hasAllDocuments }) => ({
      documents: changeDocuments(documents, hasAllDocuments ? news : news.map(ofProjects)),
    })),

  appendRunEvent: (notice) =>
    set(({ runEvents, streamedMessages, activeConversationRuns }) => ({
      ...(isFragment(notice.event)
        ? { streamedMessages: addFragment(streamedMessages, notice.event, notice.fragments) }
        : { runEvents: [...runEvents.slice(1 - keptRunEvents), notice.event] }),
      activeConversationRuns: applyRunEventToActiveRuns(activeConversationRuns, notice),
    })),

  setActiveConversationRuns: (runs, conversationRunCapacity) =>
    set(({ activeConversationRuns, runEvents }) => ({
      conversationRunCapacity,
      activeConversationRuns: mergeActiveConversationRuns(activeConversationRuns, runs, runEvents),
    })),

  registerActiveConversationRun: (run) =>
    set(({ activeConversationRuns, runEvents }) => ({
      activeConversationRuns: mergeActiveConversationRuns(activeConversationRuns, [run], runEvents),
    })),

  invalidateConversationLibrary: () =>
    set(({ conversationLibraryRevision }) => ({
      conversationLibraryRevision: conversationLibraryRevision + 1,
    })),

  setError: (error) => set({ error }),
}))

/** What a change means for a list of projects: whatever is none is not in it. */
function ofProjects(change: MemoryChange): MemoryChange {
  if (change.type === 'deleted' || change.document.kind === 'project') return change
  return { type: 'deleted', documentId: change.document.id }
}

/** The changes name all documents that now have one of their ids: several when a file was copied. */
function changeDocuments(documents: MemorySummary[], changes: MemoryChange[]) {
  const present = changes.flatMap((change) => (change.type === 'deleted' ? [] : change.document))
  const changedIds = new Set(
    changes.map((change) => (change.type === 'deleted' ? change.documentId : change.document.id)),
  )
  const known = documents.filter(({ id }) => changedIds.has(id))
  // The window also hears of what it has saved itself.
  if (known.length === present.length && present.every((one) => isAmong(known, one)))
    return documents
  // Made here, for the first one of a process would hold up the page's first second.
  const titles = new Intl.Collator()
  return [...documents.filter(({ id }) => !changedIds.has(id)), ...present].sort((a, b) =>
    titles.compare(a.title, b.title),
  )
}

const isAmong = (known: MemorySummary[], { id, revision, path, kind }: MemorySummary) =>
  known.some(
    (one) => one.id === id && one.revision === revision && one.path === path && one.kind === kind,
  )
