import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useAssistantName } from '../../shell/state/useAssistantName.ts'
import { useConversations } from '../ConversationController.ts'
import styles from './ConversationComposer.module.css'

/** Where the next message is written. */
export function ConversationComposer() {
  const { transcript, message, aiChoice } = useConversations()
  const assistantName = useAssistantName()
  const { text, focusRequests } = message.use()
  const field = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    if (focusRequests > 0) field.current!.focus()
  }, [focusRequests])
  const isOpen = transcript.use((state) => state.stage === 'open')
  const { run, running, failure } = useAction()
  const canSend = isOpen && !running && text.trim() !== ''

  const send = () =>
    run('send', async () => {
      const { visit } = transcript
      const conversationId = transcript.use.getState().conversationId ?? undefined
      const started = await BridgeClient.startRun(text, {
        conversationId,
        runProfile: aiChoice.use.getState().profile,
      })
      if (message.use.getState().text === text) message.write('')
      transcript.showStarted(started, visit)
    })

  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    if (canSend) void send()
  }

  return (
    <div className={styles.composer}>
      <div className={styles.field}>
        <textarea
          ref={field}
          aria-label="Message"
          placeholder={`Ask ${assistantName} anything`}
          rows={1}
          value={text}
          onChange={(event) => message.write(event.target.value)}
          onKeyDown={press}
        />
        <IconButton
          label="Send message"
          className={styles.send}
          icon={<ArrowUp size={18} />}
          disabled={!canSend}
          onClick={send}
        />
      </div>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </div>
  )
}
