/*
 * Follows the state of the local log and runs the steps of an export: prepare it, page through its
 * preview, save it as a zip. Preparing shows the page at offset 0, and the later steps take the
 * export's id from the page on show, so they do nothing without one. Closing the preview and
 * leaving the component both stop the running action and cancel the preparation across the bridge.
 */
import { useEffect, useState } from 'react'
import type { DiagnosticPreviewPage } from '../../../../shared/records/diagnostics.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'
import { useRefreshed } from '../state/useRefreshed.ts'

/**
 * In hours: one hour, a day or a week.
 */
export type DiagnosticPeriod = 1 | 24 | 168

/** The local log and what the user can do with it, one action at a time. */
export function useDiagnostics() {
  const log = useRefreshed('diagnostics', BridgeClient.diagnosticsStatus)
  const { run, running, failure, stop } = useAction()
  const [page, setPage] = useState<DiagnosticPreviewPage | null>(null)
  const [zipSaved, setZipSaved] = useState(false)

  useEffect(() => BridgeClient.onDiagnosticsChanged(log.refresh), [log.refresh])
  useEffect(
    () => () => {
      stop()
      cancelPreparation()
    },
    [stop],
  )

  const act = (work: (signal: AbortSignal) => Promise<unknown>) => {
    // The saved notice belongs to the action before, so a new one takes it down.
    setZipSaved(false)
    return run('act', work)
  }
  const readPage = async (id: string, offset: number, signal: AbortSignal) => {
    const next = await BridgeClient.diagnosticsExportPage(id, offset)
    // Checked after the wait: a page that arrives once the preview is closed must not open it
    // again.
    if (!signal.aborted) setPage(next)
  }

  return {
    status: log.value ?? null,
    loading: !log.value && !log.failure,
    busy: running !== null,
    error: failure ?? (log.failure && 'Application logs are currently unavailable.'),
    page,
    zipSaved,
    prepare: (hours: DiagnosticPeriod) =>
      act(async (signal) => {
        const { id } = await BridgeClient.prepareDiagnosticsExport(hours)
        // Preparing may have been stopped meanwhile, and then no page is asked for.
        if (!signal.aborted) await readPage(id, 0, signal)
      }),
    showPage: (offset: number) =>
      act(async (signal) => {
        if (page) await readPage(page.preview.id, offset, signal)
      }),
    saveZip: () =>
      act(async () => {
        if (page) setZipSaved((await BridgeClient.saveDiagnosticsExport(page.preview.id)).saved)
      }),
    /** Also gives up what is being prepared. */
    closePreview: () => {
      stop()
      setPage(null)
      cancelPreparation()
    },
    openFolder: () =>
      act(async () => {
        const { opened } = await BridgeClient.openLogFolder()
        // The refusal comes as a value, not as an error; throwing makes it fail like any other
        // request.
        if (!opened) throw new Error('The log folder could not be opened.')
      }),
    setDetailed: (enabled: boolean) =>
      act(async () => log.take(await BridgeClient.setDetailedLogging(enabled))),
    clear: async () => {
      setPage(null)
      log.take(await BridgeClient.clearLogs())
    },
  }
}

function cancelPreparation() {
  // Nobody waits for this request, so its failure is dropped here and doesn't become an unhandled
  // rejection.
  BridgeClient.cancelDiagnosticsExport().catch(() => {})
}
