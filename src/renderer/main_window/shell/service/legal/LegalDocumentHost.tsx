import { lazy, Suspense, useEffect, useState } from 'react'
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'
import { onLegalDocumentRequest } from './openLegalDocument.ts'

// The texts and what draws them are seldom read.
const LegalDocumentDialog = lazy(async () => {
  const { LegalDocumentDialog } = await import('./LegalDocumentDialog.tsx')
  return { default: LegalDocumentDialog }
})

/** Shows the legal document that a screen or the application's menu asks for. */
export function LegalDocumentHost() {
  const [kind, setKind] = useState<LegalDocumentKind | null>(null)
  useEffect(() => {
    const stopListening = [onLegalDocumentRequest(setKind), window.tav.onLegalOpen(setKind)]
    return () => {
      for (const stop of stopListening) stop()
    }
  }, [])
  return (
    kind && (
      <Suspense>
        <LegalDocumentDialog kind={kind} onClose={() => setKind(null)} />
      </Suspense>
    )
  )
}
