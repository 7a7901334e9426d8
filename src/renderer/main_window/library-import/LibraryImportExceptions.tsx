/*
 * Lists the exceptions of one import in a dialog, page after page, and offers the single row for
 * use elsewhere. Opening the dialog reads from offset 0; each further press reads from the offset
 * that the last page gave, until that is null. Reading goes through useAction, whose failure and
 * running state drive the notice and the button.
 */
import { useCallback, useEffect, useState } from 'react'
import type {
  ImportException,
  ImportExceptionPage,
} from '../../../shared/records/libraryImports.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { AppDialog, DialogBody, DialogHeader } from '../shell/elements/AppDialog.tsx'
import { Button } from '../shell/elements/Button.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import { useAction } from '../shell/state/useAction.ts'
import { libraryImportExceptionLabel } from './importTexts.ts'
import styles from './LibraryImport.module.css'

/** Which files an import has left out or renamed, and why. */
export function LibraryImportExceptions({
  batchId,
  onClose,
}: {
  batchId: string
  onClose: () => void
}) {
  const [pages, setPages] = useState<ImportExceptionPage[]>([])
  const { run, running, failure } = useAction()
  // Before any page has come, the next offset is 0 and not null, so the button is there and
  // repeats the first read if that one failed.
  const { total, nextOffset } = pages.at(-1) ?? { total: 0, nextOffset: 0 }
  const read = useCallback(
    (offset: number) =>
      run('read', async () => {
        const page = await BridgeClient.libraryImportExceptions(batchId, offset)
        // Offset 0 replaces the list, so that reading from the start again doesn't double the
        // rows; later offsets append.
        setPages((known) => (offset ? [...known, page] : [page]))
      }),
    [batchId, run],
  )
  // A new batch id makes a new read function and so starts over. This also needs run to stay the
  // same between renders: a new one each time would set off the effect again and again.
  useEffect(() => void read(0), [read])
  return (
    <AppDialog ariaLabelledBy="import-exceptions" onRequestClose={onClose}>
      <DialogHeader title="Left out or renamed" titleId="import-exceptions" onClose={onClose}>
        {pages.length > 0 && countLabel(total, 'exception')}
      </DialogHeader>
      <DialogBody>
        {failure && <Notice tone="danger">{failure}</Notice>}
        <ul className={styles.exceptions}>
          {pages
            .flatMap(({ items }) => items)
            .map((exception) => (
              <ImportExceptionRow key={exception.exceptionId} exception={exception} />
            ))}
        </ul>
        {nextOffset !== null && (
          <Button busy={running !== null} onClick={() => read(nextOffset)}>
            Show more
          </Button>
        )}
      </DialogBody>
    </AppDialog>
  )
}

/**
 * Children stand below the detail, inside the same list item.
 */
export function ImportExceptionRow({
  exception,
  children,
}: {
  exception: ImportException
  children?: React.ReactNode
}) {
  const { kind, sourcePath, detail } = exception
  return (
    <li>
      <small>{libraryImportExceptionLabel(kind)}</small>
      <strong>{sourcePath}</strong>
      <p>{detail}</p>
      {children}
    </li>
  )
}
