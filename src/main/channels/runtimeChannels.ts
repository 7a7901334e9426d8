/*
 * Connects the window with the AI runs of the open workspace and with the messages queued behind
 * them. `runs()` and `queue()` look up the conversations service on each request, so a handler
 * follows a change of workspace and fails when none is open.
 */
import type { ApplicationServices } from '../ApplicationServices.ts'
import type { RegisterChannel } from './registerChannel.ts'

export function registerRuntimeChannels(
  register: RegisterChannel,
  {
    shell: { workspace },
    conversations: { unsentMessages },
  }: Pick<ApplicationServices, 'shell' | 'conversations'>,
) {
  const conversations = () => {
    workspace.requireOpenWorkspace()
    return workspace.require('conversations')
  }
  const runs = () => conversations().runs
  const queue = () => conversations().queuedMessages

  register('runtime.start', (message) => {
    const { conversationId = null, prompt: text, contexts } = message
    const written = { conversationId, text, contexts }
    // The start is handed over as a function, so `send` has the written text before the run
    // begins. The conversation id is null when the message names none.
    return unsentMessages.send(workspace.requireWorkspaceId(), written, () => runs().start(message))
  })
  register('runtime.activeRuns', () => runs().active())
  register('runtime.cancel', async ({ runId }) => {
    // Awaited, so that a failed cancel reaches the window as an error and not as `cancelled`.
    await runs().cancel(runId)
    return { cancelled: true }
  })
  register('runtime.interaction.respond', async ({ runId, requestId, answers }) => {
    await runs().respond(runId, requestId, answers)
    return { accepted: true }
  })

  register('runtime.queue.list', async ({ conversationId }) => ({
    turns: await queue().list(conversationId),
  }))
  register('runtime.queue.enqueue', (message) => queue().enqueue(message))
  register('runtime.queue.update', ({ turnId, prompt }) => queue().update(turnId, prompt))
  register('runtime.queue.remove', async ({ turnId }) => ({
    removed: await queue().remove(turnId),
  }))
  register('runtime.queue.guide', async ({ turnId }) => {
    await queue().guide(turnId)
    return { accepted: true }
  })
  register('runtime.queue.runNext', ({ conversationId }) => queue().runNext(conversationId))
}
