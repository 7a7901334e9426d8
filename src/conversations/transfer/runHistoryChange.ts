/*
 * Runs the given work under the workspace's guard in a fixed order: the guard goes up first, then
 * a running conversation refuses the change, then operations are waited for, and the work comes
 * last.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ConversationOperations } from '../ConversationOperations.ts'
import type { ActiveConversationRuns } from '../runs/ActiveConversationRuns.ts'
import type { HistoryChangeGuard } from './HistoryChangeGuard.ts'

interface Needs {
  historyGuard: HistoryChangeGuard
  activeRuns: ActiveConversationRuns
  operations: ConversationOperations
}

/** Rewrites histories while nobody talks in the workspace, and lets nobody begin until that is done. */
export function runHistoryChange<T>(
  { historyGuard, activeRuns, operations }: Needs,
  workspaceId: string,
  work: () => Promise<T>,
) {
  return historyGuard.run(workspaceId, async () => {
    // A refusal here lowers the guard again, but the revision that the guard has raised stays
    // raised.
    if (activeRuns.ofWorkspace(workspaceId).length > 0) {
      throw new ProductError(
        'conflict',
        'Wait for current conversations to finish before merging or undoing conversation history.',
      )
    }
    await operations.waitForConversationOperations(workspaceId)
    return work()
  })
}
