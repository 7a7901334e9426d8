import type { MemoryDocument } from '../../../../shared/memory/memoryDocument.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'
import { listNewDocument } from './listNewDocument.ts'
import { offerReturn } from './TrashedNotice.tsx'
import type { useDocumentEditing } from './useDocumentEditing.ts'

const goneOnText =
  'This document has changed since your edit, so the edit can’t be undone. Nothing was lost.'

interface Needs {
  document: MemoryDocument
  editing: ReturnType<typeof useDocumentEditing>
  reload: () => Promise<MemoryDocument | null>
  undoToken: string | null
  onUndoToken: (token: string | null) => void
}

/** What the user can do with an open document, one thing at a time. */
export function useDocumentActions({ document, editing, reload, undoToken, onUndoToken }: Needs) {
  const { run, running, failure, setFailure } = useAction<'save' | 'accept' | 'undo' | 'trash'>()
  const { id, revision } = document
  /** The user may have gone on to another document while an answer was awaited. */
  const isInSight = () => useAppStore.getState().selectedId === id

  const perform = (action: NonNullable<typeof running>, work: () => Promise<void>, advice = '') => {
    // It would change the document as it was before the action under way.
    if (running !== null) return
    run(
      action,
      async () => {
        try {
          await work()
        } catch (error) {
          // What the user sees is no longer what the file holds.
          if (decodeBridgeError(error).code === 'conflict') await reload()
          throw error
        }
      },
      (error) => describeBridgeError(error) + advice,
    )
  }

  const save = async () => {
    const { text: markdown, isAddendum: addendum } = editing
    const change = { documentId: id, expectedRevision: revision, markdown, addendum }
    try {
      onUndoToken((await BridgeClient.patchMemory(change)).undoToken)
    } catch (error) {
      const latest = await reload()
      // The drawer then lets the user choose between the two texts.
      if (latest && latest.markdown !== document.markdown && isInSight()) return
      throw error
    }
    await reload()
    editing.finish(markdown)
  }
  const saveAsNew = async () => {
    const { kind, title, frontmatter } = document
    const { text: markdown } = editing
    const copy = { kind, title, frontmatter, markdown }
    const { documentId } = await BridgeClient.createMemory(copy)
    editing.finish(markdown)
    await listNewDocument(documentId)
    if (isInSight()) useAppStore.getState().select(documentId)
  }
  const accept = async () => {
    const review = { documentId: id, expectedRevision: revision }
    onUndoToken((await BridgeClient.verifyMemory(review)).undoToken)
    await reload()
  }
  const undo = async () => {
    try {
      await BridgeClient.undo(undoToken!)
    } catch (error) {
      if (decodeBridgeError(error).code !== 'conflict') throw error
      // It can never be undone any more, and a button for it would keep the trash out of reach.
      onUndoToken(null)
      await reload()
      throw new Error(goneOnText)
    }
    onUndoToken(null)
    await reload()
  }
  const trash = async () => {
    const { undoToken } = await BridgeClient.trashMemory(id, revision)
    const { applyMemoryChanges, select } = useAppStore.getState()
    if (isInSight()) select(null)
    applyMemoryChanges([{ type: 'deleted', documentId: id }])
    if (undoToken) offerReturn({ documentId: id, title: document.title, undoToken })
  }

  const advice = ' Your draft is preserved here. Reload or create a new Note before retrying.'
  return {
    running,
    failure,
    forgetFailure: () => setFailure(null),
    save: () => perform('save', save, advice),
    saveAsNew: () => perform('save', saveAsNew),
    accept: () => perform('accept', accept),
    undo: () => perform('undo', undo),
    trash: () => perform('trash', trash),
  }
}
