import type { PDFDocumentProxy } from 'pdfjs-dist'
import { useEffect, useState } from 'react'

function failureText(error: unknown) {
  if (!(error instanceof Error)) return 'The PDF could not be opened.'
  // The package asks for one, and says so in words for programmers.
  if (error.name === 'PasswordException') return 'This PDF is protected by a password.'
  return error.message
}

/** An open document, as long as the screen shows it. */
export function usePdf(url: string) {
  const [pdf, setPdf] = useState<PDFDocumentProxy | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  useEffect(() => {
    const closing = new AbortController()
    const { signal } = closing
    const fail = (error: unknown) => {
      if (!signal.aborted) setFailure(failureText(error))
    }
    const open = async () => {
      // Few documents are PDFs, and their renderer is large.
      const { openPdf } = await import('./openPdf.ts')
      if (!signal.aborted) return openPdf(url, signal, fail)
    }
    setPdf(null)
    setFailure(null)
    open().then((opened) => {
      if (opened && !signal.aborted) setPdf(opened)
    }, fail)
    return () => closing.abort()
  }, [url])
  return { pdf, failure }
}
