import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import type { ConversationController } from '../ConversationController.ts'

/** Sends what is written into the conversation that is shown. While that is answered, it waits there. */
export async function sendMessage({
  transcript,
  message,
  queue,
  aiChoice,
  priorities,
}: ConversationController) {
  const { visit } = transcript
  const { conversationId } = transcript.use.getState()
  const { profile: runProfile } = aiChoice.use.getState()
  const { activeConversationRuns } = useAppStore.getState()
  const isAnswered = findActiveRunForConversation(activeConversationRuns, conversationId) !== null
  const { text, contexts, emailThreadId } = message.takeOut({ visit, isQueued: isAnswered })
  const options = { contexts, runProfile, emailThreadId: emailThreadId ?? undefined }
  try {
    if (conversationId && isAnswered) {
      await BridgeClient.enqueueConversationTurn(conversationId, text, options)
      await queue.refresh()
      message.confirmSent(text)
      return
    }
    // Whoever sends something wants to see it, and what comes of it.
    transcript.isAtEnd = true
    const prompt = priorities.promptOf(text)
    const run = await BridgeClient.startRun(prompt, {
      ...options,
      conversationId: conversationId ?? undefined,
    })
    await transcript.showStarted(run, visit)
    message.confirmSent(prompt)
  } catch (error) {
    message.takeBack(describeBridgeError(error), transcript.visit === visit)
  }
}
