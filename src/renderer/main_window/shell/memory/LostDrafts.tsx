/*
 * Shows one notice for each draft whose document was deleted, and lets the user discard the text
 * or save it as a new memory.
 */
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'
import { listNewDocument } from './listNewDocument.ts'
import { type LostDraft, useLostDrafts } from './memoryDrafts.ts'

/** What the user wrote for documents that were deleted meanwhile: no list leads to it any more. */
export function LostDrafts() {
  return useLostDrafts().map((lost) => <Lost key={lost.documentId} {...lost} />)
}

function Lost({ draft, discard }: LostDraft) {
  const { run, running, failure } = useAction<'save'>()
  // The defaults stand in only for undefined: a draft without a title or kind is saved as a note
  // called "Recovered draft".
  const { text: markdown, title = 'Recovered draft', kind = 'note' } = draft
  const save = () =>
    run('save', async () => {
      const { documentId } = await BridgeClient.createMemory({ kind, title, markdown })
      // Runs only after the memory was created, so a failed creation leaves the draft and its
      // notice in place.
      discard()
      // Awaited before the selection, because the detail drawer treats an id that is missing from
      // a list already read as a deleted document.
      await listNewDocument(documentId)
      useAppStore.getState().select(documentId)
    })
  return (
    <Notice
      tone={failure ? 'danger' : 'warning'}
      title={`“${title}” was deleted while you were writing`}
      action={
        <>
          <Button small kind="quiet" disabled={running !== null} onClick={discard}>
            Discard draft
          </Button>
          <Button small busy={running !== null} onClick={save}>
            Save as a new memory
          </Button>
        </>
      }
    >
      {failure ?? 'Your draft is still here.'}
    </Notice>
  )
}
