import { useEffect, useState } from 'react'
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'
import { LegalDocumentDialog } from './LegalDocumentDialog.tsx'
import { onLegalDocumentRequest } from './openLegalDocument.ts'

/** Shows the legal document that a screen or the application's menu asks for. */
export function LegalDocumentHost() {
  const [kind, setKind] = useState<LegalDocumentKind | null>(null)
  useEffect(() => {
    const stopListening = [onLegalDocumentRequest(setKind), window.tav.onLegalOpen(setKind)]
    return () => {
      for (const stop of stopListening) stop()
    }
  }, [])
  return kind && <LegalDocumentDialog kind={kind} onClose={() => setKind(null)} />
}
