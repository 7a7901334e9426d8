/*
 * Works out from several stores whether the written message can be sent now, and which hint
 * explains it. A message goes out at once, waits behind the answer running in this conversation,
 * or is refused because too many conversations are being answered. The component gets plain values
 * and one send function, which checks again by itself, as it allows more than the button does.
 */
import { use } from 'react'
import { RuntimeConnectionContext } from '../../shell/ai/connection/RuntimeConnectionContext.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import { useConversations } from '../ConversationController.ts'
import { isAwaitingInput } from '../library/isAwaitingInput.ts'
import { sendMessage } from './sendMessage.ts'
import { useOutgoing } from './useOutgoing.ts'

/** What can be done with the written message now, and why not. */
export function useSending(isDictating: boolean) {
  const controller = useConversations()
  const { check } = use(RuntimeConnectionContext)
  const { transcript, library, message } = controller
  const stage = transcript.use((state) => state.stage)
  const conversationId = transcript.use((state) => state.conversationId)
  const isWritable = library.use((state) => state.scope === 'active')
  // Only the oldest message on its way counts here; with none, this is undefined.
  const [outgoing] = useOutgoing()
  const isSending = outgoing !== undefined
  const isAttaching = message.use((state) => state.attaching > 0)
  // Attachments alone are enough to send, while blank text is not.
  const hasContent = message.use(({ text, contexts }) => text.trim() !== '' || contexts.length > 0)
  const answering = useAppStore(
    ({ activeConversationRuns }) =>
      findActiveRunForConversation(activeConversationRuns, conversationId)?.runId ?? null,
  )
  const isAsking = useAppStore(
    ({ runEvents }) => answering !== null && isAwaitingInput(runEvents, answering),
  )
  const capacity = useAppStore((state) => state.conversationRunCapacity)
  // A run in this conversation lifts the limit, since the message then queues and starts no
  // further run. With a capacity of 3 and three runs elsewhere it is reached; if one of them is
  // here, it is not.
  const isAtCapacity = useAppStore(
    (state) => state.activeConversationRuns.length >= capacity && answering === null,
  )
  // Leaves out whether a message is being sent, because a further one may still follow it through
  // send.
  const isComplete = hasContent && isWritable && stage === 'open' && !isAttaching && !isDictating
  const isReady = isComplete && !isSending

  // The first reason that holds is told, so the order matters: a question is only asked by a
  // running answer, and would never be mentioned if that were tested first.
  const hint = () => {
    if (!isWritable) return 'Restore the conversation before sending another message'
    if (stage === 'opening') return 'You can send when the conversation is open'
    if (stage === 'failed') return 'The conversation has to be open before you can send'
    if (isAttaching) return 'Adding information…'
    if (isSending) return 'Sending the message…'
    if (isAsking) return 'Answer the question above · Enter queues this message for later'
    if (answering) return 'Enter to queue · Shift+Enter for a new line'
    if (isAtCapacity) return `${capacity} responses are already running`
    return 'Enter to send · Shift+Enter for a new line'
  }

  return {
    isWritable,
    isSending,
    /** The run that answers in this conversation. */
    answering,
    /** The run to stop, also while it starts. */
    stoppable: answering ?? (outgoing?.isQueued === false ? outgoing.runId : null),
    /** The message waits for the end of that answer. */
    isQueueing: outgoing?.isQueued ?? answering !== null,
    canSend: isReady && !isAtCapacity,
    hint: hint(),
    send() {
      // An incomplete message is ignored without an error, as the hint already gives the reason.
      // Reaching the capacity is reported.
      if (!isComplete) return
      // What follows a message that is just being sent waits for its answer.
      if (isSending || !isAtCapacity) return void sendMessage(controller, check)
      message.fail(
        `Up to ${capacity} conversations can run at once. Wait for one to finish or stop it before starting another.`,
      )
    },
  }
}
