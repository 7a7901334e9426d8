import { isImportRunId } from '../../shared/conversations/importRunId.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { StoredConversation } from '../store/ConversationStore.ts'

/**
 * Its program may still have been answering when a conversation was imported. Answers where its last run
 * begins, when all up to its question is the same at the source and nobody has gone on here.
 */
export function findReplacedAnswer(
  { metadata, events }: StoredConversation,
  atSource: readonly RunEvent[],
) {
  const { latestRunId, providerSessions } = metadata
  if (providerSessions.length > 0 || !isImportRunId(latestRunId)) return undefined
  const start = events.findIndex(({ runId }) => runId === latestRunId)
  const known = events.slice(0, start + 1)
  const isSame = known.length > 0 && known.every((event, index) => isEqual(event, atSource[index]))
  return isSame ? start : undefined
}

function isEqual(event: RunEvent, other: RunEvent | undefined) {
  const textOf = (event: RunEvent) => ('text' in event ? event.text : null)
  return (
    other?.runId === event.runId && other.type === event.type && textOf(other) === textOf(event)
  )
}
