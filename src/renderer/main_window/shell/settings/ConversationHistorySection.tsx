/*
 * Draws the settings entry for bringing conversations in and taking them out. Importing has a
 * screen of its own, so its button only navigates to that route, while exporting is left entirely
 * to ConversationExportButton, which gets no props from here.
 */
import { Download } from 'lucide-react'
import { useNavigate } from 'react-router'
import { ConversationExportButton } from '../../conversations/export/ConversationExportButton.tsx'
import { Button } from '../elements/Button.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { AppRoutes } from '../state/AppRoutes.ts'
import styles from './settings.module.css'

export function ConversationHistorySection() {
  const navigate = useNavigate()
  return (
    <SettingsSection title="Conversation history" summary="Import or export conversations">
      <div className={styles.actions}>
        <Button
          icon={<Download size={16} aria-hidden />}
          onClick={() => navigate(AppRoutes.conversationImport)}
        >
          Import conversations
        </Button>
        <ConversationExportButton />
      </div>
    </SettingsSection>
  )
}
