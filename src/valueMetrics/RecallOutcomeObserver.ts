import type { EndOfRun } from '../shared/conversations/isEndOfRun.ts'
import type { RunMode } from '../shared/records/runProfiles.ts'
import type { ValueOutcome } from '../shared/records/valueMetrics.ts'
import { valueOutcome } from './valueOutcome.ts'

const recallTools = new Set(['memory_read', 'memory_search', 'memory_related'])

/** Notices when a conversation has answered from the memory. */
export class RecallOutcomeObserver {
  #recalling = new Set<string>()

  recordSuccessfulTool(runId: string, mode: RunMode, toolName: string) {
    if (mode === 'interactive' && recallTools.has(toolName)) this.#recalling.add(runId)
  }

  /** The outcome of a run that has ended; null when it recalled nothing, or gave no answer. */
  finish({ runId, type, occurredAt }: EndOfRun): ValueOutcome | null {
    const hasRecalled = this.#recalling.delete(runId)
    if (!hasRecalled || type !== 'completed') return null
    const kind = 'memory.recall.answered'
    return valueOutcome({
      kind,
      sourceFeature: 'conversations.interactive',
      occurredAt,
      deduplicationParts: [kind, runId],
      facts: { retrieval: 'memory' },
    })
  }
}
