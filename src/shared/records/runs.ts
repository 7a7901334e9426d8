import * as z from 'zod'
import { memoryArtifactReferenceSchema } from '../memory/memoryDocument.ts'
import { actionIntentSchema, actionReceiptSchema } from './actionPolicy.ts'
import { fileDeliverableReferenceSchema } from './deliverables.ts'
import { libraryReferenceSchema } from './library.ts'
import {
  contextAttachmentSchema,
  runConfigurationSchema,
  runModeSchema,
  runProfileSchema,
  tokenUsageSchema,
} from './runProfiles.ts'
import { runtimeHealthSchema } from './runtimeStatus.ts'
import { countSchema, offsetDateTimeSchema, recordIdSchema, utcDateTimeSchema } from './scalars.ts'

/** What a run shows the user as a result. A library reference has no `artifactKind`. */
export const artifactReferenceSchema = z.union([
  fileDeliverableReferenceSchema,
  libraryReferenceSchema,
  memoryArtifactReferenceSchema,
])
export type ArtifactReference = z.infer<typeof artifactReferenceSchema>

const envelope = {
  schemaVersion: z.literal(1),
  runId: recordIdSchema,
  mode: runModeSchema,
  /** 0 for the first event of a run, then one more for each further event. */
  sequence: countSchema,
  occurredAt: offsetDateTimeSchema,
  /** The run that started this one. */
  parentRunId: recordIdSchema.nullable(),
}

export const userEventSchema = z
  .object({
    ...envelope,
    type: z.literal('user'),
    text: z.string(),
    contexts: z.array(contextAttachmentSchema).max(10).optional(),
    runProfile: runProfileSchema.optional(),
  })
  .refine(({ text, contexts }) => hasMessageContent(text, contexts), {
    path: ['text'],
    message: 'A user message needs text or an attachment.',
  })

/** A run's answer is its last assistant event that is neither partial nor `commentary`. */
export const assistantEventSchema = z.object({
  ...envelope,
  type: z.literal('assistant'),
  text: z.string(),
  /** A streamed fragment. */
  partial: z.boolean(),
  itemId: recordIdSchema.optional(),
  assistantPhase: z.enum(['commentary', 'final']).optional(),
})

/** A question put to the user and its later state. */
export const interactionEventSchema = z.object({
  ...envelope,
  type: z.literal('interaction'),
  requestId: recordIdSchema,
  state: z.enum(['pending', 'answered', 'cancelled']),
  questions: z
    .array(
      z.object({
        id: recordIdSchema,
        title: z.string().min(1).max(2000),
        options: z.array(z.string().max(500)).max(10),
      }),
    )
    .min(1)
    .max(10),
})

export const toolEventSchema = z.object({
  ...envelope,
  type: z.literal('tool'),
  toolCallId: recordIdSchema,
  toolName: z.string(),
  targetLabel: z.string().max(120).optional(),
  phase: z.enum(['started', 'completed', 'failed']),
  /** Set for the runtime's own tools, which never count as evidence read. */
  evidenceRole: z.literal('control').optional(),
})

export const completedEventSchema = z.object({
  ...envelope,
  type: z.literal('completed'),
  sessionId: z.string().nullable(),
})

/** A cancelled run ends with the code `cancelled`. */
export const failedEventSchema = z.object({
  ...envelope,
  type: z.literal('failed'),
  retryNotBefore: utcDateTimeSchema.optional(),
  code: z.string(),
  message: z.string(),
  recoverable: z.boolean(),
})

/** One event of a run's ordered stream. */
export const runEventSchema = z.discriminatedUnion('type', [
  // Usage so far: the last one stands for the run.
  z.object({ ...envelope, type: z.literal('token-usage'), usage: tokenUsageSchema }),
  userEventSchema,
  z.object({
    ...envelope,
    type: z.literal('session'),
    sessionId: z.string(),
    /** An earlier provider session was continued. */
    resumed: z.boolean(),
  }),
  assistantEventSchema,
  z.object({ ...envelope, type: z.literal('structured-output'), value: z.unknown() }),
  interactionEventSchema,
  z.object({ ...envelope, type: z.literal('artifact'), artifact: artifactReferenceSchema }),
  toolEventSchema,
  z.object({
    ...envelope,
    type: z.literal('policy'),
    toolCallId: recordIdSchema,
    decision: z.enum(['allowed', 'blocked']),
    rule: z.string(),
    policyVersion: recordIdSchema,
  }),
  z.object({ ...envelope, type: z.literal('action'), intent: actionIntentSchema }),
  z.object({ ...envelope, type: z.literal('receipt'), receipt: actionReceiptSchema }),
  z.object({ ...envelope, type: z.literal('health'), health: runtimeHealthSchema }),
  z.object({ ...envelope, type: z.literal('run-profile'), ...runConfigurationSchema.shape }),
  completedEventSchema,
  failedEventSchema,
])
export type RunEvent = z.infer<typeof runEventSchema>

/** What the window receives for every run event. */
export const runEventNoticeSchema = z.object({
  event: runEventSchema,
  /** Null for a run that belongs to no conversation. */
  conversationId: recordIdSchema.nullable(),
  /** How many streamed fragments the event joins. It has the number of the last one. */
  fragments: z.int().min(1).optional(),
})
export type RunEventNotice = z.infer<typeof runEventNoticeSchema>

/** One running conversation run. */
export const activeRunSchema = z.object({
  runId: recordIdSchema,
  conversationId: recordIdSchema,
  startedAt: offsetDateTimeSchema,
})
export type ActiveRun = z.infer<typeof activeRunSchema>

/** Whether a message says anything: text other than white space, or an attachment. */
export function hasMessageContent(prompt: string, contexts: readonly unknown[] = []) {
  return contexts.length > 0 || /\S/.test(prompt)
}
