/*
 * Draws a controlled checkbox whose label holds two buttons, one for each legal text. The tick
 * lives with the parent, which hears of a change through onChange.
 */
import type { LegalDocumentKind } from '../../../../../shared/records/legal.ts'
import { Checkbox } from '../../elements/Checkbox.tsx'
import styles from './LegalAgreementCheckbox.module.css'
import { openLegalDocument } from './openLegalDocument.ts'

interface Props {
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
  /**
   * Left out, this falls back to openLegalDocument, which needs a mounted LegalDocumentHost to
   * show anything.
   */
  onOpenDocument?: (kind: LegalDocumentKind) => void
}

/** The user's agreement to both documents, which open from the text without touching the box. */
export function LegalAgreementCheckbox({
  checked,
  disabled = false,
  onChange,
  onOpenDocument = openLegalDocument,
}: Props) {
  // The type matters: inside a form, a button without it would submit the form when the user only
  // wants to read.
  const documentButton = (kind: LegalDocumentKind, title: string) => (
    <button type="button" className={styles.document} onClick={() => onOpenDocument(kind)}>
      {title}
    </button>
  )
  return (
    <Checkbox
      className={styles.agreement}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
      label={
        <>
          I agree to the {documentButton('terms', 'Terms of Use')} and acknowledge the{' '}
          {documentButton('privacy', 'Privacy Policy')}, including that authorized information is
          processed by the AI and connector providers I choose to use with Tavrin.
        </>
      }
    />
  )
}
