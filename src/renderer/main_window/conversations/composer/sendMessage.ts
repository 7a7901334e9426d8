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
  const shown = transcript.use.getState()
  const { profile: runProfile } = aiChoice.use.getState()
  const { activeConversationRuns } = useAppStore.getState()
  const before = message.use.getState().outgoing.findLast((sent) => isGoingTo(shown, sent))
  const isAnswered =
    before !== undefined ||
    findActiveRunForConversation(activeConversationRuns, shown.conversationId) !== null
  // Named here, so that it can be stopped while it starts.
  const runId = crypto.randomUUID()
  let arrive: (conversationId: string | null) => void = () => {}
  const arrival = new Promise<string | null>((resolve) => {
    arrive = resolve
  })
  const outgoing = message.takeOut({
    visit,
    conversationId: shown.conversationId,
    runId,
    isQueued: isAnswered,
    arrival,
  })
  const { text, contexts, emailThreadId } = outgoing
  const options = { contexts, runProfile, emailThreadId: emailThreadId ?? undefined }
  try {
    const conversationId = before ? await before.arrival : shown.conversationId
    if (before && !conversationId) return message.putBack(outgoing)
    if (conversationId && isAnswered) {
      const isQueued = await BridgeClient.enqueueConversationTurn(
        conversationId,
        text,
        options,
      ).then(
        () => true,
        (error) => {
          // The answer to the message before may have ended already.
          if (before && decodeBridgeError(error).code === 'conflict') return false
          throw error
        },
      )
      if (isQueued) {
        await queue.refresh()
        message.confirmSent(outgoing, text)
        return arrive(conversationId)
      }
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
    arrive(run.conversationId)
  } catch (error) {
    const isStopped = decodeBridgeError(error).code === 'cancelled'
    const reason = isStopped ? null : describeBridgeError(error)
    message.takeBack(outgoing, reason, isGoingTo(transcript.use.getState(), outgoing))
    arrive(null)
    if (isStopped) return
    // Only now, for the question would hold up every message.
    if (!(await helpToConnect(runProfile.providerId))) message.fail(null)
  } finally {
    arrive(null)
  }
}
