import { X } from 'lucide-react'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './DocumentPreviewPanel.module.css'

/** Shows the document by its kind. */
export function DocumentPreviewPanel() {
  const { preview } = useConversations()
  const reference = preview.use((state) => state.reference)
  if (!reference) return null
  return (
    <section aria-label={`Preview of ${reference.displayName}`}>
      <header className={styles.head}>
        <h2>{reference.displayName}</h2>
        <IconButton
          label="Close document preview"
          icon={<X size={18} strokeWidth={1.75} />}
          onClick={() => preview.close()}
        />
      </header>
    </section>
  )
}
