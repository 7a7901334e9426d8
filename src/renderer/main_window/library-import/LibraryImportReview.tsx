/*
 * Draws the dialog in which an inspected folder is approved, corrected or given up. The figures
 * come from one `ImportInspection`, and the presses go to `own`, whose state also decides what is
 * locked. Overriding an exception yields a new inspection from the hook, so the counts, the space
 * warning and the confirm button are worked out afresh on the next render. The dialog keeps
 * nothing of its own but a ref for the first focus.
 */
import { type RefObject, useRef } from 'react'
import type { ImportInspection } from '../../../shared/records/libraryImports.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../shell/elements/AppDialog.tsx'
import { Button } from '../shell/elements/Button.tsx'
import { Disclosure } from '../shell/elements/Disclosure.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { describeImportCapabilities, formatImportBytes } from './importTexts.ts'
import styles from './LibraryImport.module.css'
import { ImportExceptionRow } from './LibraryImportExceptions.tsx'
import type { LibraryImport } from './useLibraryImport.ts'

/**
 * Rows drawn before the list is cut. With 7 exceptions in the sample, 4 are drawn and a line tells
 * the total; with 4 or fewer that line stays away.
 */
const mostShown = 4

/**
 * Shared by the dialog and `Attention`; the focus target is added where the dialog alone needs it.
 */
interface Props {
  own: LibraryImport
  inspection: ImportInspection
}

/** What an import would do, before it does anything. */
export function LibraryImportReview({
  own,
  inspection,
  returnFocusRef,
}: Props & { returnFocusRef: RefObject<HTMLElement | null> }) {
  // The dialog gets this as its first focus, and `returnFocusRef`, the screen's choose button, as
  // the place to go back to.
  const confirm = useRef<HTMLButtonElement>(null)
  // `sufficientSpace` is taken as the inspection decided it and not worked out again from the byte
  // figures, which serve the warning's text. It blocks the import, as does `includedFiles === 0`.
  const { newLibraryFiles, memoryFiles, duplicateFiles, ignoredFiles, sufficientSpace } = inspection
  // Duplicates and ignored files don't count as new. With 3 Library files and 2 memory files the
  // button offers 5 items; with 0 new ones and 4 duplicates it offers to use the 4 existing items,
  // so a folder that brings nothing new can still be confirmed while the two checks on the button
  // pass.
  const count = newLibraryFiles + memoryFiles
  // True for an override as well as for the start. Closing is locked meanwhile, because a running
  // override sets a new review when it answers and would open a closed dialog again.
  const isBusy = own.running !== null
  // Worded once, as the summary and the footer show the same two texts and must agree.
  const newItems = countLabel(count, 'new item')
  const copied = `${formatImportBytes(inspection.requiredCopyBytes)} to copy`
  return (
    <AppDialog
      ariaLabelledBy="import-review"
      closeDisabled={isBusy}
      initialFocusRef={confirm}
      returnFocusRef={returnFocusRef}
      onRequestClose={own.closeReview}
    >
      <DialogHeader
        eyebrow="Import"
        title="Review import"
        titleId="import-review"
        closeLabel="Close review"
        closeDisabled={isBusy}
        onClose={own.closeReview}
      >
        {inspection.sourcePath}
      </DialogHeader>
      <DialogBody>
        {own.failure && <Notice tone="danger">{own.failure}</Notice>}
        <p className={styles.sum}>
          {newItems} · {copied}
        </p>
        <dl className={styles.outcomes} aria-label="New items">
          <Outcome count={memoryFiles} name="Memory notes" note={describeRoots(inspection)} />
          <Outcome
            count={newLibraryFiles}
            name="Source files"
            note="Kept in their useful folder structure"
          />
        </dl>
        <Attention own={own} inspection={inspection} />
        {!sufficientSpace && (
          <Notice tone="warning">
            This destination needs {formatImportBytes(inspection.requiredCopyBytes)} but has only{' '}
            {formatImportBytes(inspection.availableBytes)} available.
          </Notice>
        )}
        <Disclosure
          title="Handled automatically"
          note={`${duplicateFiles.toLocaleString()} already exist · ${ignoredFiles.toLocaleString()} excluded`}
        >
          <Automatic inspection={inspection} />
        </Disclosure>
        <p className={styles.promise}>Nothing changes in the original folder.</p>
      </DialogBody>
      <DialogFooter>
        <p className={styles.footnote}>
          <strong>{newItems}</strong> {copied}
        </p>
        <Button disabled={isBusy} onClick={own.closeReview}>
          Cancel
        </Button>
        <Button
          ref={confirm}
          kind="primary"
          busy={isBusy}
          disabled={isBusy || inspection.includedFiles === 0 || !sufficientSpace}
          onClick={own.start}
        >
          {count > 0
            ? `Import ${countLabel(count, 'item')}`
            : `Use ${countLabel(duplicateFiles, 'existing item')}`}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}

/**
 * One row of the outcome list, with the count and its note as two descriptions of the same term. A
 * count of zero keeps its row and is marked by an attribute.
 */
function Outcome({ count, name, note }: { count: number; name: string; note: string }) {
  // React leaves out an attribute that is undefined but writes `false` on a `data-` attribute as
  // text, so `|| undefined` makes the attribute exist at a count of 0 and vanish at 5.
  return (
    <div data-zero={count === 0 || undefined}>
      <dt>{name}</dt>
      <dd>{count.toLocaleString()}</dd>
      <dd>{note}</dd>
    </div>
  )
}

/**
 * Explains the files that ask for no decision. It is the body of the disclosure whose note gives
 * the same two counts, and both read them from one inspection.
 */
function Automatic({ inspection }: { inspection: ImportInspection }) {
  // `totalBytes` is the size of what was scanned, whereas the dialog's "to copy" figure is
  // `requiredCopyBytes`; the two may differ and can't replace each other.
  const { duplicateFiles, ignoredFiles, totalFiles, totalBytes, availableBytes } = inspection
  return (
    <div className={styles.automatic}>
      <p>
        <strong>{duplicateFiles.toLocaleString()}</strong> Identical items already exist. Existing
        memories are skipped; Library files retain the additional source location.
      </p>
      <p>
        <strong>{ignoredFiles.toLocaleString()}</strong> Generated, unsupported, protected, or
        operating-system files will be left out.
      </p>
      <p>
        Scanned {totalFiles.toLocaleString()} files totaling {formatImportBytes(totalBytes)}. Your
        workspace has {formatImportBytes(availableBytes)} available. After copying,{' '}
        {describeImportCapabilities(inspection.availableCapabilities)}
      </p>
    </div>
  )
}

/**
 * Lists the exceptions and offers the override where `overrideAllowed` permits it. The press
 * passes the exception's id to `own.include`, and the answer replaces the whole inspection, so a
 * row goes or stays by what the new sample holds.
 */
function Attention({ own, inspection }: Props) {
  // The sample feeds the rows and the count feeds the figures, so the heading can say 250 above 4
  // rows.
  const { exceptionSample, exceptionCount } = inspection
  // Without a sample there is no row to decide on, so the whole section goes, heading included.
  if (exceptionSample.length === 0) return null
  return (
    <section className={styles.attention} aria-label="Items needing attention">
      <h3>
        Needs attention <span>{exceptionCount.toLocaleString()}</span>
      </h3>
      <p>Safe defaults are already selected.</p>
      <ul className={styles.exceptions}>
        {exceptionSample.slice(0, mostShown).map((exception) => (
          <ImportExceptionRow key={exception.exceptionId} exception={exception}>
            {exception.overrideAllowed && (
              <div className={styles.override}>
                <Button
                  small
                  disabled={own.running !== null}
                  onClick={() => own.include(exception.exceptionId)}
                >
                  Include anyway
                </Button>
                <span>Copies the file only, without analysis.</span>
              </div>
            )}
          </ImportExceptionRow>
        ))}
      </ul>
      {exceptionSample.length > mostShown && (
        <p>
          Showing {mostShown} of {exceptionCount.toLocaleString()} items.
        </p>
      )}
    </section>
  )
}

/**
 * Words the note beside the memory count from the paths where memory was detected.
 */
function describeRoots({ detectedMemoryRoots: roots }: ImportInspection) {
  // A dot stands for the chosen folder itself and wins over other roots: `['.', 'notes']` gives
  // this text and doesn't name `notes`.
  if (roots.includes('.')) return 'Found in selected folder'
  // `['notes', 'journal']` gives "Found in notes, journal", while an empty list falls to the
  // general wording.
  return roots.length ? `Found in ${roots.join(', ')}` : 'Recognized notes added to Memory'
}
