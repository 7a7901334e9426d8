import { create } from 'zustand'
import { useAppStore } from '../root/AppStore.ts'

/** A text that the user has changed and not saved. */
export interface MemoryDraft {
  text: string
  /** The document's text that it was made from. */
  base: string
}

interface Drafts {
  drafts: Readonly<Record<string, MemoryDraft>>
  keep(key: string, draft: MemoryDraft | null): void
}

const useDrafts = create<Drafts>()((set) => ({
  drafts: {},
  keep: (key, draft) =>
    set(({ drafts: { [key]: _, ...others } }) => ({
      drafts: draft ? { ...others, [key]: draft } : others,
    })),
}))

/**
 * The unsaved text of a document, and how to change it. It outlives the drawer, so that closing
 * that loses nothing.
 */
export function useMemoryDraft(documentId: string) {
  const key = useDraftKey(documentId)
  const draft = useDrafts(({ drafts }) => drafts[key])
  const keep = (draft: MemoryDraft | null) => useDrafts.getState().keep(key, draft)
  return [draft, keep] as const
}

export function useHasMemoryDraft(documentId: string) {
  const key = useDraftKey(documentId)
  return useDrafts(({ drafts }) => key in drafts)
}

/** A restored copy of a workspace has documents with the same ids. */
function useDraftKey(documentId: string) {
  return `${useAppStore(({ workspacePath }) => workspacePath)}\n${documentId}`
}
