import { ArrowUp, CornerDownRight, LoaderCircle } from 'lucide-react'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './SendButton.module.css'

interface Props {
  /** The message waits for the end of the answer under way. */
  isQueueing: boolean
  isSending: boolean
  canSend: boolean
  send: () => void
}

/** One button for both: the second press of a double click must never mean something else. */
export function SendButton({ isQueueing, isSending, canSend, send }: Props) {
  const { message } = useConversations()
  const Icon = isQueueing ? CornerDownRight : ArrowUp
  const verb = isQueueing ? 'Queue' : 'Send'
  return (
    <IconButton
      label={`${verb}${isSending ? 'ing' : ''} message`}
      className={styles.send}
      icon={isSending ? <LoaderCircle size={18} /> : <Icon size={18} />}
      aria-busy={isSending || undefined}
      disabled={!canSend}
      onClick={() => {
        send()
        message.focus()
      }}
    />
  )
}
