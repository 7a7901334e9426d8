/*
 * Offers to take back a trashing. `offerReturn` puts the document and its undo token into a store
 * that lives in this module, `TrashedNotice` draws what the store holds, and Undo restores the
 * document, lists it and selects it. The store has room for one entry, so a later offer replaces
 * an earlier one.
 */
import { useEffect } from 'react'
import { create } from 'zustand'
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'
import { listNewDocument } from './listNewDocument.ts'
import styles from './TrashedNotice.module.css'

interface TrashedMemory {
  documentId: string
  title: string
  undoToken: string
}

const useTrashed = create<{ last: TrashedMemory | null }>()(() => ({ last: null }))

const offeredFor = 20_000

/** Lets the user take a document back out of the trash for a while. */
export function offerReturn(last: TrashedMemory) {
  useTrashed.setState({ last })
}

const forget = () => useTrashed.setState({ last: null })

/** The drawer in which the document was put away is gone, so this lies over the page. */
export function TrashedNotice() {
  const last = useTrashed((store) => store.last)
  // With the token as key, a new offer gets its own full twenty seconds rather than what is left
  // of the previous one's.
  return last && <Offer key={last.undoToken} {...last} />
}

function Offer({ documentId, title, undoToken }: TrashedMemory) {
  const { run, running, failure } = useAction<'return'>()
  useEffect(() => {
    // No timer runs during an undo or after a failed one, so the message stays until the user
    // closes it or tries again.
    if (running || failure) return
    const timer = setTimeout(forget, offeredFor)
    return () => clearTimeout(timer)
  }, [running, failure])

  const takeBack = () =>
    run('return', async () => {
      await BridgeClient.restoreMemory(undoToken)
      await listNewDocument(documentId)
      useAppStore.getState().select(documentId)
      forget()
    })
  return (
    <Notice
      tone={failure ? 'danger' : 'info'}
      className={styles.notice}
      action={
        <Button small busy={running !== null} onClick={takeBack}>
          Undo
        </Button>
      }
      onClose={forget}
    >
      {failure ?? `“${title}” is in the trash.`}
    </Notice>
  )
}
