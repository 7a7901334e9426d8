import { useShallow } from 'zustand/react/shallow'
import { useConversations } from '../ConversationController.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import type { OutgoingMessage } from './WrittenMessage.ts'

/** The messages that are on their way into the open conversation, the oldest first. */
export function useOutgoing() {
  const { transcript, message } = useConversations()
  const outgoing = message.use((state) => state.outgoing)
  return transcript.use(useShallow((shown) => outgoing.filter((sent) => isGoingTo(shown, sent))))
}

/** The user may have left the conversation since, and come back. */
export function isGoingTo(
  shown: ReturnType<Transcript['use']['getState']>,
  { visit, conversationId, runId }: OutgoingMessage,
) {
  if (visit === shown.visit) return true
  return conversationId === null
    ? // The conversation has begun with this message.
      runId === shown.page?.summary.runId
    : conversationId === shown.conversationId
}
