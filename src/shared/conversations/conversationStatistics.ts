import * as z from 'zod'
import { conversationSummarySchema } from '../records/conversations.ts'
import type { RunEvent } from '../records/runs.ts'
import { countSchema } from '../records/scalars.ts'
import { isMessageEvent } from './messageEvents.ts'

/** What the lists say of a conversation, counted over all of its events. */
export const conversationStatisticsSchema = z.object({
  eventCount: countSchema,
  messageCount: countSchema,
  runCount: countSchema,
  /** The run of the last thing that the user said. */
  latestUserRunId: z.string().min(1),
  lastRunId: z.string().min(1).nullable(),
  status: conversationSummarySchema.shape.status,
})
export type ConversationStatistics = z.infer<typeof conversationStatisticsSchema>

export function conversationStatistics(events: readonly RunEvent[], latestRunId: string) {
  const none: ConversationStatistics = {
    eventCount: 0,
    messageCount: 0,
    runCount: 0,
    latestUserRunId: latestRunId,
    lastRunId: null,
    status: 'active',
  }
  return advanceConversationStatistics(none, events)
}

/** The statistics after more events, without those before them. */
export function advanceConversationStatistics(
  statistics: ConversationStatistics,
  events: readonly RunEvent[],
) {
  const next = { ...statistics }
  for (const event of events) {
    next.eventCount++
    if (isMessageEvent(event)) next.messageCount++
    if (event.runId !== next.lastRunId) next.runCount++
    if (event.type === 'user') next.latestUserRunId = event.runId
    next.lastRunId = event.runId
    next.status = statusAfter(event)
  }
  return next
}

function statusAfter(event: RunEvent): ConversationStatistics['status'] {
  if (event.type === 'completed') return 'completed'
  if (event.type !== 'failed') return 'active'
  // The user replaced the response by a message, which is no failure.
  return event.code === 'redirected' ? 'completed' : 'failed'
}
