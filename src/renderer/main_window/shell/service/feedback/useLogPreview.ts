import { useState } from 'react'
import type {
  DiagnosticPreview,
  DiagnosticPreviewPage,
} from '../../../../../shared/records/diagnostics.ts'
import { LogsTooLargeError } from './useFeedback.ts'

interface Needs {
  attachLogs: () => Promise<DiagnosticPreview | null>
  setError: (error: string | null) => void
}

/** Shows the user, page by page, the logs that a report takes along. */
export function useLogPreview({ attachLogs, setError }: Needs) {
  const [page, setPage] = useState<DiagnosticPreviewPage | null>(null)
  const [busy, setBusy] = useState(false)
  const [pageError, setPageError] = useState<string | null>(null)

  const readPage = async (id: string, offset: number) =>
    setPage(await window.tav.invoke('diagnostics.page', { id, offset }))

  return {
    page,
    busy,
    pageError,
    open: async () => {
      setBusy(true)
      setPageError(null)
      setError(null)
      try {
        const preview = await attachLogs()
        if (preview) await readPage(preview.id, 0)
        else setError('Diagnostic logs are currently unavailable.')
      } catch (failure) {
        setError(
          failure instanceof LogsTooLargeError
            ? failure.message
            : 'Diagnostic logs could not be prepared.',
        )
      }
      setBusy(false)
    },
    showPage: async (offset: number) => {
      if (!page) return
      setBusy(true)
      setPageError(null)
      await readPage(page.preview.id, offset).catch(() =>
        setPageError('That page of logs could not be loaded.'),
      )
      setBusy(false)
    },
    close: () => {
      setPage(null)
      window.tav.invoke('diagnostics.cancel', {}).catch(() => {})
    },
  }
}
