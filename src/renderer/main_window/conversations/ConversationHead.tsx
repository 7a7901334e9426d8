import { PanelLeft } from 'lucide-react'
import { RuntimeStatusNotice } from '../shell/ai/connection/RuntimeStatusNotice.tsx'
import { useRuntimeStatus } from '../shell/ai/connection/useRuntimeStatus.ts'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { useContextNavigation } from '../shell/state/NavRailContext.ts'
import { useConversations } from './ConversationController.ts'
import styles from './ConversationHead.module.css'

interface Props {
  /** The window shows this page. */
  active: boolean
}

export function ConversationHead({ active }: Props) {
  const { transcript, aiChoice } = useConversations()
  const providerId = aiChoice.use((state) => state.profile.providerId)
  const status = useRuntimeStatus(providerId, active)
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
      <RuntimeStatusNotice status={status} />
    </header>
  )
}
