import type { ExtractedConversation } from '../../shared/conversations/importProtocol.ts'
import { importRunIdPrefix } from '../../shared/conversations/importRunId.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

const maximumToolNameLength = 500
const maximumIdLength = 200

type OwnFields<Event> = Event extends RunEvent
  ? Omit<Event, 'schemaVersion' | 'runId' | 'mode' | 'sequence' | 'occurredAt' | 'parentRunId'>
  : never

/**
 * A history as our own runs leave it: one run for each question, with all answers until the next
 * question. What comes before the first question is a run of its own. A conversation cut off before a
 * question has as many events as the whole one has until there: updates rest on that.
 */
export function importedMessagesToEvents({ candidate, messages }: ExtractedConversation) {
  const events: RunEvent[] = []
  let runId = importRunId(candidate.externalConversationId, messages[0]?.role === 'user' ? 1 : 0)
  let questionCount = 0
  let sequence = 0
  let answeredAt: string | null = null
  const add = (occurredAt: string, own: OwnFields<RunEvent>) => {
    const head = { schemaVersion: 1, runId, mode: 'interactive', sequence, occurredAt } as const
    events.push({ ...head, parentRunId: null, ...own } as RunEvent)
    sequence++
  }
  const closeRun = (occurredAt: string) => {
    if (sequence > 0) add(answeredAt ?? occurredAt, { type: 'completed', sessionId: null })
  }

  for (const { role, text, occurredAt, contexts, ...work } of messages) {
    if (role === 'user') {
      closeRun(occurredAt)
      runId = importRunId(candidate.externalConversationId, ++questionCount)
      sequence = 0
      answeredAt = null
      add(occurredAt, { type: 'user', text, contexts })
      continue
    }
    for (const progress of [...work.progressText, ...Array(work.thinkingStepCount).fill('')]) {
      add(occurredAt, { type: 'assistant', text: progress, partial: true })
    }
    for (const { toolCallId, toolName } of work.tools) {
      add(occurredAt, {
        type: 'tool',
        toolCallId: importToolCallId(toolCallId),
        toolName: toolName.slice(0, maximumToolNameLength),
        phase: 'completed',
      })
    }
    add(occurredAt, { type: 'assistant', text, partial: false })
    answeredAt = occurredAt
  }
  closeRun(candidate.lastActivityAt)
  return { events, latestRunId: runId }
}

function importRunId(externalConversationId: string, question: number) {
  return importRunIdPrefix + sha256Hex(`${externalConversationId}:${question}`).slice(0, 40)
}

function importToolCallId(id: string) {
  return id.length <= maximumIdLength ? id : `import-tool-${sha256Hex(id)}`
}
