/*
 * Draws the settings section that shows the effective dates of both legal texts and a button for
 * each. The buttons hold no dialog themselves: openLegalDocument sends an event on the window, and
 * LegalDocumentHost, which listens for it, puts the text on the screen.
 */
import { Button } from '../../elements/Button.tsx'
import { SettingsSection } from '../../elements/SettingsSection.tsx'
import styles from './AboutLegalSection.module.css'
import { LegalDocuments } from './LegalDocuments.ts'
import { openLegalDocument } from './openLegalDocument.ts'

const { terms, privacy } = LegalDocuments

export function AboutLegalSection() {
  return (
    <SettingsSection title="About & legal" summary="Marrowfield LLC · Terms and privacy">
      <p>Tavrin is provided by Marrowfield LLC, doing business as Haldrin.</p>
      <small className={styles.dates}>
        Terms effective {terms.effectiveDate} · Privacy effective {privacy.effectiveDate}
      </small>
      <div className={styles.documents}>
        {[terms, privacy].map(({ kind, title }) => (
          <Button key={kind} kind="quiet" onClick={() => openLegalDocument(kind)}>
            {title}
          </Button>
        ))}
      </div>
    </SettingsSection>
  )
}
