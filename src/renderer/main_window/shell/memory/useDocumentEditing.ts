import { useEffect, useState } from 'react'
import { isFinalizedMeeting } from '../../../../shared/memory/documentRoles.ts'
import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { useMemoryDraft } from './memoryDrafts.ts'

/**
 * The editing of a document's text. The draft belongs to the text that it was made from: when the
 * file gets another one meanwhile, the user decides between the two.
 */
export function useDocumentEditing(document: MemoryDocument) {
  const { draft, readDraft, keepDraft } = useMemoryDraft(document.id)
  // Nobody rewrites a finalized meeting: what the user writes is added to it.
  const isAddendum = isFinalizedMeeting(document.kind, document.frontmatter)
  const current = isAddendum ? '' : document.markdown
  const [base, setBase] = useState<string | null>(null)
  const isEditing = base !== null

  // Without a change of the user's own, the editor simply goes on with the new text.
  useEffect(() => {
    if (isEditing && !draft) setBase(current)
  }, [isEditing, draft, current])

  const discard = () => {
    keepDraft(null)
    setBase(null)
  }

  return {
    draft,
    isAddendum,
    isEditing,
    /** Names the text with which an editor began: another one needs another editor. */
    base: base ?? current,
    text: draft?.text ?? base ?? current,
    /** The file has another text than the one that the draft was made from. */
    isConflicting: draft !== undefined && draft.base !== current && draft.text !== current,
    start: () => setBase(draft?.base ?? current),
    /** Keeps the draft. */
    stop: () => setBase(null),
    change(text: string) {
      const from = draft?.base ?? base ?? current
      const { title, kind } = document
      keepDraft(text === from ? null : { text, base: from, title, kind })
    },
    keepMine() {
      keepDraft({ ...draft!, base: current })
      if (isEditing) setBase(current)
    },
    discard,
    /** Ends the editing when a text was saved, unless the user has written on meanwhile. */
    finish(savedText: string) {
      if (readDraft()?.text === savedText) discard()
    },
  }
}
