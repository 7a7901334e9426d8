import type { OutgoingMessage } from '../composer/WrittenMessage.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'

/** A message stands in the transcript as soon as it is sent: its run begins a second or two later. */
export function sendingTurn({ text, contexts, sentAt }: OutgoingMessage): ConversationTurnView {
  const runId = 'sending'
  return {
    runId,
    userEvents: [
      {
        schemaVersion: 1,
        runId,
        mode: 'interactive',
        sequence: 0,
        parentRunId: null,
        type: 'user',
        occurredAt: sentAt,
        text,
        contexts,
      },
    ],
    interactions: [],
    assistantText: '',
    assistantOccurredAt: null,
    artifacts: [],
    failureEvents: [],
    detailEvents: [],
    partialUpdateCount: 0,
    active: true,
    activityLabel: 'Sending…',
  }
}
