import { PanelLeft } from 'lucide-react'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { useContextNavigation } from '../shell/state/NavRailContext.ts'
import { useConversations } from './ConversationController.ts'
import styles from './ConversationHead.module.css'

export function ConversationHead() {
  const { transcript } = useConversations()
  const isNew = transcript.use((state) => state.conversationId === null)
  const title = transcript.use((state) => state.page?.summary.title)
  const rail = useContextNavigation()
  return (
    <header className={styles.head}>
      {!rail.open && (
        <IconButton
          label="Show conversation navigation"
          icon={<PanelLeft size={18} strokeWidth={1.75} />}
          onClick={() => rail.setOpen(true)}
        />
      )}
      <h1>{isNew ? 'New conversation' : (title ?? 'Current conversation')}</h1>
    </header>
  )
}
