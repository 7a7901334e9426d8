import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { findActiveRunForConversation } from '../../shell/state/activeConversationRuns.ts'
import type { ConversationController } from '../ConversationController.ts'
import { isGoingTo } from './useOutgoing.ts'

/**
 * Sends what is written into the conversation that is shown. While that is answered, it waits there.
 * @param helpToConnect Answers whether the AI can be used; if not, it tells the user what to do.
 */
export async function sendMessage(
  { transcript, message, queue, aiChoice, priorities }: ConversationController,
  helpToConnect: (providerId: string) => Promise<boolean>,
) {
  const { visit } = transcript
  const { conversationId } = transcript.use.getState()
  const { profile: runProfile } = aiChoice.use.getState()
  const { activeConversationRuns } = useAppStore.getState()
  const isAnswered = findActiveRunForConversation(activeConversationRuns, conversationId) !== null
  // Named here, so that it can be stopped while it starts.
  const runId = crypto.randomUUID()
  const outgoing = message.takeOut({ visit, conversationId, runId, isQueued: isAnswered })
  const { text, contexts, emailThreadId } = outgoing
  const options = { contexts, runProfile, emailThreadId: emailThreadId ?? undefined }
  try {
    if (conversationId && isAnswered) {
      await BridgeClient.enqueueConversationTurn(conversationId, text, options)
      await queue.refresh()
      message.confirmSent(outgoing, text)
      return
    }
    // Whoever sends something wants to see it, and what comes of it.
    transcript.isAtEnd = true
    const prompt = priorities.promptOf(text)
    const run = await BridgeClient.startRun(prompt, {
      ...options,
      runId,
      conversationId: conversationId ?? undefined,
    })
    await transcript.showStarted(run, visit)
    message.confirmSent(outgoing, prompt)
  } catch (error) {
    const isStopped = decodeBridgeError(error).code === 'cancelled'
    const reason = isStopped ? null : describeBridgeError(error)
    message.takeBack(outgoing, reason, isGoingTo(transcript.use.getState(), outgoing))
    if (isStopped) return
    // Only now, for the question would hold up every message.
    if (!(await helpToConnect(runProfile.providerId))) message.fail(null)
  }
}
