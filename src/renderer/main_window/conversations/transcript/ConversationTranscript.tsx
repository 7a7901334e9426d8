import { MessagesSquare } from 'lucide-react'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './ConversationTranscript.module.css'

interface Props {
  /** It is in sight. */
  active: boolean
}

export function ConversationTranscript(_: Props) {
  const { transcript } = useConversations()
  const turns = transcript.use((state) => state.turns)
  return (
    <div className={styles.scroller}>
      <div className={styles.column}>
        {turns.length === 0 && (
          <EmptyState
            icon={<MessagesSquare size={24} strokeWidth={1.5} />}
            title="Start a conversation"
          />
        )}
      </div>
    </div>
  )
}
