/*
 * Draws the import page from the state of one `useLibraryImport` call, which it passes on whole to
 * the cards and the dialog so that they act on the same import. While there is progress, its card
 * takes the place of the folder choice and the receipt. A review opens as a dialog beside them,
 * and a failure shows above them with a way to dismiss it.
 */
import { FolderOpen } from 'lucide-react'
import { useRef } from 'react'
import { Button } from '../shell/elements/Button.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { PageFrame } from '../shell/elements/PageFrame.tsx'
import { ReturnToSetup } from '../shell/setup/ReturnToSetup.tsx'
import styles from './LibraryImport.module.css'
import { LibraryImportProgressCard } from './LibraryImportProgressCard.tsx'
import { LibraryImportReceipt } from './LibraryImportReceipt.tsx'
import { LibraryImportReview } from './LibraryImportReview.tsx'
import { type LibraryImport, useLibraryImport } from './useLibraryImport.ts'

/** Brings a folder of documents and notes into the workspace. */
export function LibraryImportScreen() {
  const own = useLibraryImport()
  // Handed to the review as the place where the focus returns. The button isn't mounted while
  // progress shows, but `choose` sets the review and clears the progress together, so it is there
  // again when the dialog opens.
  const chooseButton = useRef<HTMLButtonElement>(null)
  const { progress, latest, review, failure, running } = own
  const { title, text } = describePage(own)
  return (
    <PageFrame title={title} actions={<ReturnToSetup />} className={styles.page}>
      <p className={styles.intro}>{text}</p>
      {failure && (
        <Notice tone="danger" onClose={own.forgetFailure}>
          {failure}
        </Notice>
      )}
      {progress ? (
        <LibraryImportProgressCard own={own} progress={progress} />
      ) : (
        <>
          <section className={styles.card}>
            <div>
              <h2>Choose a folder</h2>
              <p>
                Select documents, media, code, or an existing memory vault. Your original folder
                stays unchanged.
              </p>
            </div>
            <Button
              ref={chooseButton}
              kind="primary"
              icon={<FolderOpen size={16} aria-hidden />}
              busy={running !== null}
              disabled={running !== null}
              onClick={own.choose}
            >
              Choose folder
            </Button>
          </section>
          {latest && <LibraryImportReceipt key={latest.updatedAt} own={own} batch={latest} />}
        </>
      )}
      {review && (
        <LibraryImportReview own={own} inspection={review} returnFocusRef={chooseButton} />
      )}
    </PageFrame>
  )
}

/**
 * Chooses the title and the line under it by phase. The whole hook result comes in, but `progress`
 * and `label` are what decides.
 */
function describePage({ progress, label }: LibraryImport) {
  // The label is null until a folder was chosen or a latest batch was read, hence the general
  // word, as in "Scanning folder".
  const name = label ?? 'folder'
  if (!progress) {
    const text =
      'Bring in an existing folder. Memory notes and source files are routed automatically.'
    return { title: 'Import', text }
  }
  if (progress.phase === 'scanning') {
    const text = 'Checking the selected folder before review.'
    return { title: `Scanning ${name}`, text }
  }
  // The hook keeps the progress of a paused import, unlike that of the other endings, and that is
  // how this case gets here.
  if (progress.phase === 'paused') {
    const text = 'Completed work is saved. Resume when you are ready.'
    return { title: 'Import paused', text }
  }
  if (progress.phase === 'undoing') {
    const text = 'Files that you have changed since stay in the Library.'
    return { title: `Undoing the import of ${name}`, text }
  }
  // Takes the phases left over, such as `preparing`, `copying` and `analyzing`, so a phase added
  // later would be announced as importing until it gets a case of its own.
  const text = 'Files appear as they are copied. Memory is added automatically.'
  return { title: `Importing ${name}`, text }
}
