/*
 * Shows a notice while the message store holds a returned message, with its text and the reason.
 * The user can write it into the open conversation or dismiss it.
 */
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './ReturnedMessage.module.css'

/** A message that could not be sent, when the user was elsewhere by then. */
export function ReturnedMessage() {
  const { message } = useConversations()
  const returned = message.use((state) => state.returned)
  if (!returned) return null
  // A message without text is recognised by the label of its first attachment.
  const { text, contexts } = returned.message
  return (
    <Notice
      tone="danger"
      title="A message to another conversation was not sent"
      action={
        <Button
          small
          onClick={() => {
            // Also clears the returned message, so this notice goes away.
            message.writeReturned()
            message.focus()
          }}
        >
          Write it here
        </Button>
      }
      onClose={() => message.dismissReturned()}
    >
      <p className={styles.text}>“{text.trim() || contexts[0]?.label}”</p>
      {returned.reason}
    </Notice>
  )
}
