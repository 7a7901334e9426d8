/*
 * Shows one page of the diagnostic logs in a large dialog, with any error above it. It holds no
 * state: paging and closing go back to the caller, which passes in the next page.
 */
import type { RefObject } from 'react'
import type { DiagnosticPreviewPage } from '../../../../../shared/records/diagnostics.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { DiagnosticsPreview } from '../../settings/DiagnosticsPreview.tsx'

interface Props {
  /**
   * The caller mounts the dialog only once there is a page, so this is not null.
   */
  page: DiagnosticPreviewPage
  busy: boolean
  /**
   * Appears above the current page, which stays in place.
   */
  pageError: string | null
  showPage: (offset: number) => void
  close: () => void
  /**
   * The button that opened the preview, for focus to go back to.
   */
  returnFocusRef: RefObject<HTMLElement | null>
}

export function LogPreviewDialog({
  page,
  busy,
  pageError,
  showPage,
  close,
  returnFocusRef,
}: Props) {
  return (
    <AppDialog
      ariaLabel="View diagnostic logs"
      size="large"
      returnFocusRef={returnFocusRef}
      onRequestClose={close}
    >
      <DialogHeader title="Diagnostic logs" closeLabel="Close log preview" onClose={close} />
      <DialogBody>
        {pageError && <Notice tone="danger">{pageError}</Notice>}
        <DiagnosticsPreview {...page} busy={busy} onPage={showPage} />
      </DialogBody>
      <DialogFooter>
        <Button onClick={close}>Close</Button>
      </DialogFooter>
    </AppDialog>
  )
}
