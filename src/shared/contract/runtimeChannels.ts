import * as z from 'zod'
import {
  conversationRunStartSchema,
  queuedRunStartSchema,
} from '../records/conversationRunStart.ts'
import { messageTextSchema, queuedMessageSchema } from '../records/conversations.ts'
import { runProfileSchema } from '../records/runProfiles.ts'
import { activeRunSchema, runEventNoticeSchema } from '../records/runs.ts'
import {
  browserSessionStateSchema,
  modelCatalogSchema,
  runtimeDescriptorSchema,
  runtimeHealthSchema,
  skillCatalogSchema,
  usageReportSchema,
} from '../records/runtimeStatus.ts'
import { utcDateTimeSchema } from '../records/scalars.ts'
import { accepted, cancelled, event, nothing, request } from './channel.ts'

/** Without a provider, the selected one. */
const provider = z.object({ providerId: z.string().optional() })
const profile = z.object({ profile: runProfileSchema.optional() })
const run = z.object({ runId: z.string().min(1) })
const conversation = z.object({ conversationId: z.string().min(1) })
const queuedMessage = z.object({ turnId: z.string().min(1) })

const startedRunSchema = z.object({
  runId: z.string(),
  conversationId: z.string().min(1),
  startedAt: utcDateTimeSchema,
})

export const runtimeChannels = {
  /** Of the selected runtime. */
  'runtime.health': request(nothing, runtimeHealthSchema),
  'runtime.setup.inspect': request(provider, runtimeDescriptorSchema),
  'runtime.setup.authenticate': request(provider, runtimeDescriptorSchema),
  /** Follows a sign-in that takes place in the browser. */
  'runtime.setup.authentication': request(
    z.discriminatedUnion('action', [
      z.object({ providerId: z.string(), action: z.literal('inspect') }),
      z.object({
        providerId: z.string(),
        action: z.enum(['open', 'copy', 'cancel']),
        sessionId: z.string().min(1),
      }),
    ]),
    browserSessionStateSchema,
  ),
  'runtime.setup.signOut': request(provider, runtimeDescriptorSchema),
  'runtime.setup.switchAccount': request(provider, runtimeDescriptorSchema),
  /** Asks the user for the runtime's program file. */
  'runtime.chooseExecutable': request(
    provider,
    z.object({ path: z.string().nullable(), health: runtimeHealthSchema }),
  ),
  'runtime.modelCatalog': request(profile, modelCatalogSchema),
  'runtime.skillCatalog': request(profile, skillCatalogSchema),
  'runtime.usage': request(
    profile.extend({ refresh: z.boolean().default(false) }),
    usageReportSchema,
  ),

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
