import * as z from 'zod'
import { create } from 'zustand'
import { memoryKindSchema } from '../../../../shared/memory/memoryDocument.ts'
import { useAppStore } from '../state/AppStore.ts'
import { useAllDocuments } from '../state/useAllDocuments.ts'

/** A text that the user has changed and not saved. */
const memoryDraftSchema = z.object({
  text: z.string(),
  /** The document's text that it was made from. */
  base: z.string(),
  /** What the document was, should its file be gone when the user comes back. */
  title: z.string().optional(),
  kind: memoryKindSchema.optional(),
})
type MemoryDraft = z.infer<typeof memoryDraftSchema>

const storagePrefix = 'tav.memory.draft.v1:'

interface Drafts {
  drafts: Readonly<Record<string, MemoryDraft>>
  keep(key: string, draft: MemoryDraft | null): void
}

const useDrafts = create<Drafts>()((set) => ({
  drafts: readStoredDrafts(),
  keep(key, draft) {
    set(({ drafts: { [key]: _, ...others } }) => ({
      drafts: draft ? { ...others, [key]: draft } : others,
    }))
    storeDraft(key, draft)
  },
}))

/**
 * The unsaved text of a document, and how to change it. It outlives the drawer, the window and the
 * application, so that closing them loses nothing.
 */
export function useMemoryDraft(documentId: string) {
  const key = useDraftKey(documentId)
  const draft = useDrafts(({ drafts }) => drafts[key])
  return {
    draft,
    /** The draft of this moment, whatever the screen shows. */
    readDraft: () => useDrafts.getState().drafts[key],
    keepDraft: (draft: MemoryDraft | null) => useDrafts.getState().keep(key, draft),
  }
}

export function useHasMemoryDraft(documentId: string) {
  const key = useDraftKey(documentId)
  return useDrafts(({ drafts }) => key in drafts)
}

export interface LostDraft {
  documentId: string
  draft: MemoryDraft
  discard: () => void
}

/** The drafts of documents that are gone, but for the one in sight: its drawer shows it. */
export function useLostDrafts(): LostDraft[] {
  const drafts = useDrafts((store) => store.drafts)
  const documents = useAllDocuments()
  // While the list is read again, it says of no document that it is gone.
  const isReading = useAppStore((store) => store.loading)
  const selectedId = useAppStore((store) => store.selectedId)
  const prefix = useDraftKey('')
  const own = Object.entries(drafts).filter(([key]) => key.startsWith(prefix))
  if (!documents || isReading || own.length === 0) return []
  const present = new Set(documents.map(({ id }) => id)).add(selectedId ?? '')
  return own
    .map(([key, draft]) => ({
      documentId: key.slice(prefix.length),
      draft,
      discard: () => useDrafts.getState().keep(key, null),
    }))
    .filter(({ documentId }) => !present.has(documentId))
}

/** Not by the workspace's place: restoring a backup moves the user there and must keep their words. */
function useDraftKey(documentId: string) {
  return `${useAppStore(({ manifest }) => manifest?.workspaceId)}\n${documentId}`
}

function storeDraft(key: string, draft: MemoryDraft | null) {
  if (!draft) return localStorage.removeItem(storagePrefix + key)
  try {
    localStorage.setItem(storagePrefix + key, JSON.stringify(draft))
  } catch {
    // The storage is full. The draft still lives as long as the window.
  }
}

function readStoredDrafts() {
  const drafts: Record<string, MemoryDraft> = {}
  for (const [name, value] of Object.entries<string>(localStorage)) {
    if (!name.startsWith(storagePrefix)) continue
    try {
      drafts[name.slice(storagePrefix.length)] = memoryDraftSchema.parse(JSON.parse(value))
    } catch {
      // A damaged draft must not keep the window from opening.
    }
  }
  return drafts
}
