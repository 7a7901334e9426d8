/*
 * Carries the wish to read a legal text from any screen to whoever shows it, through an event on
 * the window.
 */
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'

const openEvent = 'tav:legal-document-open'

/** Shows a legal document over whatever is on the screen. */
export function openLegalDocument(kind: LegalDocumentKind) {
  window.dispatchEvent(new CustomEvent(openEvent, { detail: kind }))
}

/**
 * Returns the function that stops the listening, for an effect's cleanup.
 */
export function onLegalDocumentRequest(show: (kind: LegalDocumentKind) => void) {
  const listener = (event: Event) => show((event as CustomEvent<LegalDocumentKind>).detail)
  window.addEventListener(openEvent, listener)
  return () => window.removeEventListener(openEvent, listener)
}
