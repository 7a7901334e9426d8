/*
 * Covers a conversation's runs from start to cancel, the questions they ask on the way, and the
 * messages that wait their turn. Running and queued work are addressed differently: a run by
 * runId, a waiting message by turnId, and a queue by its conversationId.
 */
import * as z from 'zod'
import {
  conversationRunStartSchema,
  queuedRunStartSchema,
} from '../records/conversationRunStart.ts'
import { messageTextSchema, queuedMessageSchema } from '../records/conversations.ts'
import { activeRunSchema, runEventNoticeSchema } from '../records/runs.ts'
import { utcDateTimeSchema } from '../records/scalars.ts'
import { accepted, cancelled, event, nothing, request } from './channel.ts'

const run = z.object({ runId: z.string().min(1) })
const conversation = z.object({ conversationId: z.string().min(1) })
const queuedMessage = z.object({ turnId: z.string().min(1) })

/**
 * Shared by a direct start and by running the next queued message, so a caller can treat both
 * alike.
 */
const startedRunSchema = z.object({
  runId: z.string(),
  conversationId: z.string().min(1),
  startedAt: utcDateTimeSchema,
})

/**
 * The list of active runs and the capacity both end at 4, so raising one means raising the other.
 * An answer to a run holds 1 to 10 texts per question; an empty list is refused.
 */
export const runtimeChannels = {
  'runtime.start': request(conversationRunStartSchema, startedRunSchema),
  'runtime.activeRuns': request(
    nothing,
    z.object({ runs: z.array(activeRunSchema).max(4), capacity: z.int().min(1).max(4) }),
  ),
  'runtime.cancel': request(run, cancelled),
  /** Answers what a run asked the user. */
  'runtime.interaction.respond': request(
    z.strictObject({
      ...run.shape,
      requestId: z.string().min(1),
      /** By question. */
      answers: z.record(z.string().max(200), z.array(z.string().max(20_000)).min(1).max(10)),
    }),
    z.object({ accepted: z.boolean() }),
  ),
  'runtime.event': event(runEventNoticeSchema),

  'runtime.queue.list': request(
    conversation,
    z.object({ turns: z.array(queuedMessageSchema).max(20) }),
  ),
  'runtime.queue.enqueue': request(queuedRunStartSchema, queuedMessageSchema),
  'runtime.queue.update': request(
    queuedMessage.extend({ prompt: messageTextSchema }),
    queuedMessageSchema,
  ),
  'runtime.queue.remove': request(queuedMessage, z.object({ removed: z.boolean() })),
  /** Sends the message now, in place of the response that is being written. */
  'runtime.queue.guide': request(queuedMessage, accepted),
  'runtime.queue.runNext': request(conversation, startedRunSchema),
  'runtime.queue.changed': event(conversation),
}
