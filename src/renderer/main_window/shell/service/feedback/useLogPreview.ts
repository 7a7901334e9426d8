/*
 * Drives the dialog in which the user looks through the logs of a report. Opening first calls
 * attachLogs, then uses the id of the preview it returns to fetch the page at offset 0, and later
 * pages are fetched with that same id. Failures go two ways: those of opening reach the caller
 * through setError, those of turning a page come back as pageError beside the page.
 */
import { useState } from 'react'
import type {
  DiagnosticPreview,
  DiagnosticPreviewPage,
} from '../../../../../shared/records/diagnostics.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAction } from '../../state/useAction.ts'
import { LogsTooLargeError } from './useFeedback.ts'

interface Needs {
  attachLogs: () => Promise<DiagnosticPreview | null>
  setError: (error: string | null) => void
}

/** Shows the user, page by page, the logs that a report takes along. */
export function useLogPreview({ attachLogs, setError }: Needs) {
  const [page, setPage] = useState<DiagnosticPreviewPage | null>(null)
  const { run, running, failure } = useAction()

  const readPage = async (id: string, offset: number) =>
    setPage(await BridgeClient.diagnosticsExportPage(id, offset))

  return {
    page,
    busy: running !== null,
    pageError: failure,
    open: () => {
      setError(null)
      return run('open', async () => {
        try {
          const preview = await attachLogs()
          if (preview) await readPage(preview.id, 0)
          else setError('Diagnostic logs are currently unavailable.')
        } catch (error) {
          // There is no preview yet that could say it.
          setError(
            error instanceof LogsTooLargeError
              ? error.message
              : 'Diagnostic logs could not be prepared.',
          )
        }
      })
    },
    showPage: (offset: number) =>
      run(
        'page',
        async () => {
          // Without a first page there is no preview id to ask with, so nothing is fetched.
          if (page) await readPage(page.preview.id, offset)
        },
        () => 'That page of logs could not be loaded.',
      ),
    close: () => {
      // The page goes first, so the preview closes without waiting for the bridge, and a failed
      // cancel stays silent.
      setPage(null)
      BridgeClient.cancelDiagnosticsExport().catch(() => {})
    },
  }
}
