/*
 * Shows the state of the local log and lets the user export it, open its folder, log in more
 * detail or clear it. One useDiagnostics holds the data and the actions; the panel adds only the
 * chosen period and whether the question about clearing is open. Exporting takes two steps:
 * prepare yields a first page, whose presence opens the review, and only the review can save the
 * ZIP. When work ends or the review closes, the focus is put back on a button by hand.
 */
import { Download, FolderOpen } from 'lucide-react'
import { type RefObject, useRef, useState } from 'react'
import type { DiagnosticStatus } from '../../../../shared/records/diagnostics.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../elements/AppDialog.tsx'
import { Button } from '../elements/Button.tsx'
import { ConfirmDialog } from '../elements/ConfirmDialog.tsx'
import { Notice } from '../elements/Notice.tsx'
import { Picker } from '../elements/Picker.tsx'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import styles from './DiagnosticsDialog.module.css'
import { DiagnosticsPreview } from './DiagnosticsPreview.tsx'
import { formatBytes } from './formatBytes.ts'
import { type DiagnosticPeriod, useDiagnostics } from './useDiagnostics.ts'

/**
 * The hours as text, because the options of the picker are strings. Number turns '24' back into 24
 * for prepare, and the cast there holds as long as the values come from this type.
 */
type Period = `${DiagnosticPeriod}`

/**
 * The values are hours: seven days are 7 × 24 = 168.
 */
const periods: { value: Period; label: string }[] = [
  { value: '1', label: 'Last hour' },
  { value: '24', label: 'Last 24 hours' },
  { value: '168', label: 'Last seven days' },
]

type Diagnostics = ReturnType<typeof useDiagnostics>

/** The local log: what it holds, what to do with it, and the dialogs that this opens. */
export function DiagnosticsDialog() {
  const diagnostics = useDiagnostics()
  const { status, busy, error, page, prepare, closePreview, openFolder, setDetailed } = diagnostics
  const [period, setPeriod] = useState<Period>('24')
  const [confirmsClear, setConfirmsClear] = useState(false)
  // Where the focus returns to after the review or the Cancel button has gone from the screen.
  const reviewButton = useRef<HTMLButtonElement>(null)

  // Serves both the Cancel button, while work is under way, and every way of closing the review.
  const close = () => {
    closePreview()
    focusWhenEnabled(reviewButton)
  }
  // Detailed logging counts as on while the status carries an end time. The button asks for the
  // opposite of this, and with no status yet it offers to switch it on.
  const isDetailed = Boolean(status?.debugUntil)

  return (
    <div className={styles.panel}>
      <p>Technical logs stay on this device. Nothing is sent automatically.</p>
      {error && <Notice tone="danger">{error}</Notice>}
      <LogStatus status={status} loading={diagnostics.loading} />
      <div className={styles.actions}>
        <Picker
          label="Include logs from"
          value={period}
          disabled={busy}
          options={periods}
          onChange={setPeriod}
        />
        <Button
          ref={reviewButton}
          kind="primary"
          icon={<Download size={16} aria-hidden />}
          disabled={busy}
          onClick={() => prepare(Number(period) as DiagnosticPeriod)}
        >
          {busy && !page ? 'Preparing…' : 'Review & export logs'}
        </Button>
        {busy && (
          <Button kind="quiet" onClick={close}>
            Cancel
          </Button>
        )}
      </div>
      <div className={styles.actions}>
        <Button icon={<FolderOpen size={16} aria-hidden />} disabled={busy} onClick={openFolder}>
          Open log folder
        </Button>
        <Button disabled={busy} onClick={() => setDetailed(!isDetailed)}>
          {isDetailed ? 'Stop detailed logging' : 'Enable detailed logging for 30 minutes'}
        </Button>
        <Button kind="danger" disabled={busy} onClick={() => setConfirmsClear(true)}>
          Clear logs
        </Button>
      </div>
      {confirmsClear && (
        <ConfirmDialog
          title="Clear diagnostic logs?"
          actionLabel="Clear logs"
          onConfirm={diagnostics.clear}
          onClose={() => setConfirmsClear(false)}
        >
          This removes local diagnostic history and pending previews. Workspace history and ZIP
          files you saved are not affected.
        </ConfirmDialog>
      )}
      {page && <ExportReview {...diagnostics} page={page} onClose={close} />}
    </div>
  )
}

/** In the next picture: until then the button is disabled by the work that has just ended. */
function focusWhenEnabled(button: RefObject<HTMLButtonElement | null>) {
  // The ref is read inside the callback, so a button that has left the screen by then is simply
  // skipped.
  requestAnimationFrame(() => button.current?.focus())
}

/**
 * Each line appears only when its data is there: the time range needs both ends, and "No retained
 * records yet" needs an available log without an oldest record. With a null status the headline
 * stands alone.
 */
function LogStatus({ status, loading }: { status: DiagnosticStatus | null; loading: boolean }) {
  const format = useTimeFormat()
  return (
    <div role="status" className={styles.status}>
      <strong>{headline(status, loading)}</strong>
      {status && <p>{formatBytes(status.bytes)} of 10 MiB · Retained for up to seven days</p>}
      {status?.oldestAt && status.newestAt && (
        <p>
          {format(status.oldestAt, 'exact')} – {format(status.newestAt, 'exact')}
        </p>
      )}
      {status?.availability === 'available' && !status.oldestAt && <p>No retained records yet</p>}
      {status?.debugUntil && <p>Detailed logging ends {format(status.debugUntil, 'exact')}</p>}
    </div>
  )
}

/**
 * The order of the checks matters, as the first match wins.
 */
function headline(status: DiagnosticStatus | null, loading: boolean) {
  // Comes before the check for a missing status, or a log still loading would be called
  // unavailable.
  if (loading) return 'Loading log status…'
  // A missing status after loading reads the same as a log that reports itself unavailable.
  if (!status || status.availability === 'unavailable') return 'Logging unavailable'
  if (status.availability === 'incomplete') return 'Some diagnostic records are missing'
  return 'Local logging active'
}

interface ReviewProps extends Diagnostics {
  /**
   * Narrows the page to one that exists. The parent renders the review only with a page and passes
   * it after the spread, so the checked value replaces the nullable one.
   */
  page: NonNullable<Diagnostics['page']>
  onClose: () => void
}

/**
 * Shows the prepared logs for checking before they are written to a file. Pages turn within the
 * same dialog through showPage, and saving leaves it open, so the user sees the confirmation and
 * can go on reading.
 */
function ExportReview({ page, busy, error, zipSaved, showPage, saveZip, onClose }: ReviewProps) {
  const saveButton = useRef<HTMLButtonElement>(null)
  const save = async () => {
    // Waits for the saving to end, because the button is disabled while busy and a disabled button
    // can't take the focus.
    await saveZip()
    focusWhenEnabled(saveButton)
  }
  // The error is shown here as well as in the panel, since this dialog lies over the panel and
  // would hide it.
  return (
    <AppDialog ariaLabel="Review diagnostic export" size="large" onRequestClose={onClose}>
      <DialogHeader title="Review diagnostic export" closeLabel="Close preview" onClose={onClose} />
      <DialogBody>
        {error && <Notice tone="danger">{error}</Notice>}
        <DiagnosticsPreview {...page} busy={busy} onPage={showPage} />
      </DialogBody>
      <DialogFooter>
        <p role="status" className={styles.saved}>
          {zipSaved && 'ZIP saved. Nothing was sent.'}
        </p>
        <Button onClick={onClose}>Close</Button>
        <Button
          ref={saveButton}
          kind="primary"
          icon={<Download size={16} aria-hidden />}
          disabled={busy}
          onClick={save}
        >
          Save ZIP
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
