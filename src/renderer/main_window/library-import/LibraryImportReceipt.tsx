/*
 * Draws the card for the newest import: its source, its state in words, the counts of its result
 * and the buttons that go on from there. The batch is plain data from the caller, while `own`
 * supplies the actions and tells which one is running. Resume shows for a paused or failed batch,
 * undo where the batch itself allows it, and a press on the exception count opens the list.
 */
import { useState } from 'react'
import type { LibraryImportBatch } from '../../../shared/records/libraryImports.ts'
import { Button } from '../shell/elements/Button.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { useAssistantName } from '../shell/state/useAssistantName.ts'
import styles from './LibraryImport.module.css'
import { LibraryImportExceptions } from './LibraryImportExceptions.tsx'
import type { LibraryImport } from './useLibraryImport.ts'

interface Props {
  own: LibraryImport
  batch: LibraryImportBatch
}

/** What the latest import has done, and the way back. */
export function LibraryImportReceipt({ own, batch }: Props) {
  const assistantName = useAssistantName()
  // The list is closed again for a newer batch, since the screen keys this component by
  // `updatedAt` and so mounts it afresh.
  const [isListed, setListed] = useState(false)
  const { batchId, sourceLabel, state, result, undoAvailable } = batch
  // A state may be written with hyphens: `a-b` becomes `a b` here and `A b` on the page. The
  // `words[0]!` further down relies on a state that is not empty.
  const words = state.replaceAll('-', ' ')
  // Covers whatever action is running, also a folder choice, so both buttons lock together; the
  // busy sign goes to the one whose name equals `own.running`.
  const isBusy = own.running !== null
  return (
    <section className={styles.receipt}>
      <div>
        <p className="eyebrow">History</p>
        <h2>Latest import</h2>
        <p className={styles.source}>{sourceLabel}</p>
        <p>
          {words[0]!.toUpperCase() + words.slice(1)}
          {result &&
            ` · ${result.importedItems.toLocaleString()} added · ${result.duplicateItems.toLocaleString()} duplicates · `}
          {result && result.exceptionCount > 0 ? (
            <button type="button" className={styles.link} onClick={() => setListed(true)}>
              {countLabel(result.exceptionCount, 'exception')}
            </button>
          ) : (
            result && '0 exceptions'
          )}
        </p>
        {state === 'completed' && result && result.importedItems > 0 && (
          <p>Ask {assistantName} about them in any conversation.</p>
        )}
      </div>
      <div className={styles.actions}>
        {(state === 'paused' || state === 'failed') && (
          <Button
            busy={own.running === 'resume'}
            disabled={isBusy}
            onClick={() => own.resume(batchId)}
          >
            Resume
          </Button>
        )}
        {undoAvailable && (
          <Button busy={own.running === 'undo'} disabled={isBusy} onClick={() => own.undo(batchId)}>
            Undo import
          </Button>
        )}
      </div>
      {isListed && <LibraryImportExceptions batchId={batchId} onClose={() => setListed(false)} />}
    </section>
  )
}
