/*
 * Loads a preview of the health report, lets the user switch between Markdown and JSON, and saves
 * the report in the format on display. Opening the dialog asks for the Markdown preview at once.
 * Preview and save share one useAction, so both buttons are disabled while either runs and one
 * notice shows the failure of either.
 */
import { Save } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../shell/elements/AppDialog.tsx'
import { Button } from '../shell/elements/Button.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Notice } from '../shell/elements/Notice.tsx'
import { useAction } from '../shell/state/useAction.ts'
import styles from './HealthExportDialog.module.css'

type Format = 'markdown' | 'json'
/**
 * Taken from the bridge method, so the type follows whatever that method returns.
 */
type Preview = Awaited<ReturnType<typeof BridgeClient.previewMemoryHealthExport>>

/** Shows what a report gives away before it is written. */
export function HealthExportDialog({ onClose }: { onClose: () => void }) {
  const titleId = useId()
  const [format, setFormat] = useState<Format>('markdown')
  const [preview, setPreview] = useState<Preview | null>(null)
  const { run, running, failure } = useAction()
  // The body is in braces so that nothing is returned: the effect below calls this directly, and
  // React would take a returned value for a cleanup function.
  const show = (next: Format) => {
    run('preview', async (signal) => {
      const shown = await BridgeClient.previewMemoryHealthExport(next)
      // An aborted preview stops here, so a late answer cannot replace what a newer request shows.
      signal.throwIfAborted()
      setPreview(shown)
      // The format changes only together with the text. After a click on "Preview JSON" the save
      // button still says markdown until the JSON has arrived, and if that load fails, the old
      // preview and its format stay paired.
      setFormat(next)
    })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first preview is asked for once.
  useEffect(() => show('markdown'), [])
  const save = () =>
    run('save', async () => {
      // The dialog closes only when the bridge reports a written export; otherwise it stays open
      // with the preview intact.
      const { exported } = await BridgeClient.exportMemoryHealth(format)
      if (exported) onClose()
    })
  const other = format === 'markdown' ? 'json' : 'markdown'
  return (
    <AppDialog ariaLabelledBy={titleId} size="large" onRequestClose={onClose}>
      <DialogHeader
        eyebrow="Redacted report preview"
        title="Review before writing the file"
        titleId={titleId}
        closeLabel="Close export preview"
        onClose={onClose}
      />
      <DialogBody className={styles.body}>
        {failure && <Notice tone="danger">{failure}</Notice>}
        {!preview && !failure && <LoadingPanel>Preparing the preview…</LoadingPanel>}
        {preview && (
          <>
            <p>
              This export contains rule metadata, paths, revision hashes, and bounded evidence—not
              complete memory bodies. Total size: {preview.totalBytes.toLocaleString()} bytes.
            </p>
            {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the text scrolls by keyboard. */}
            <pre tabIndex={0}>{preview.content}</pre>
            {preview.truncated && (
              <p>Preview capped at 16 KB. The saved report contains all redacted findings.</p>
            )}
          </>
        )}
      </DialogBody>
      <DialogFooter>
        <Button disabled={running !== null} onClick={() => show(other)}>
          Preview {other === 'json' ? 'JSON' : 'Markdown'}
        </Button>
        <Button onClick={onClose}>Cancel</Button>
        <Button
          kind="primary"
          icon={<Save size={16} aria-hidden />}
          disabled={!preview || running !== null}
          onClick={save}
        >
          Save {format}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
