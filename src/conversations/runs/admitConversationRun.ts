import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ActiveConversationRuns } from './ActiveConversationRuns.ts'

/** Fails when the conversation is being answered, or as many others are as may be at once. */
export function admitConversationRun(
  activeRuns: Pick<ActiveConversationRuns, 'ofWorkspace'>,
  workspaceId: string,
  conversationId: string,
  capacity: number,
) {
  const runs = activeRuns.ofWorkspace(workspaceId)
  if (runs.some((run) => run.conversationId === conversationId)) {
    throw new ProductError(
      'conflict',
      'Wait for or stop the current response before sending another message in this conversation.',
    )
  }
  if (runs.length >= capacity) {
    throw new ProductError(
      'conflict',
      `Up to ${capacity} conversations can run at once. Wait for one to finish or stop it before starting another.`,
    )
  }
}
