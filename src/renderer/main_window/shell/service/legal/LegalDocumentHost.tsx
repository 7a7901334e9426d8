import { useEffect, useState } from 'react'
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { loadLate } from '../../elements/loadLate.tsx'
import { onLegalDocumentRequest } from './openLegalDocument.ts'

// The texts and what draws them are seldom read.
const LegalDocumentDialog = loadLate(
  async () => (await import('./LegalDocumentDialog.tsx')).LegalDocumentDialog,
)

/** Shows the legal document that a screen or the application's menu asks for. */
export function LegalDocumentHost() {
  const [kind, setKind] = useState<LegalDocumentKind | null>(null)
  useEffect(() => {
    const stopListening = [onLegalDocumentRequest(setKind), BridgeClient.onLegalOpen(setKind)]
    return () => {
      for (const stop of stopListening) stop()
    }
  }, [])
  return kind && <LegalDocumentDialog kind={kind} onClose={() => setKind(null)} />
}
