import * as z from 'zod'
import { offsetDateTimeSchema } from './scalars.ts'
import { sourceAccessSchema } from './sources.ts'
import { obligationSourceSchema } from './tasks.ts'

/** One dated part of a piece of evidence: a message of a thread, or a whole document. */
export const captureSegmentSchema = z.object({
  occurredAt: offsetDateTimeSchema,
  content: z.string(),
  /** Who said it, and in which message. */
  context: z.string().optional(),
  /** Of mail: a promise counts only when its own maker has written it. */
  speaker: z.object({ address: z.string(), name: z.string(), isUser: z.boolean() }).optional(),
})
export type CaptureSegment = z.infer<typeof captureSegmentSchema>

/**
 * Something in which task capture looks for tasks: a mail thread, an event, a meeting note or a
 * transcript, whoever has read it.
 */
const captureEvidenceSchema = z.object({
  /** What the model reads. */
  content: z.string(),
  segments: z.array(captureSegmentSchema).optional(),
  /** Whether the whole thread was read. */
  contextComplete: z.boolean().optional(),
  /**
   * What a task from here cites, with its own quote, time and fingerprint. Of mail, `providerItemId`
   * is the id of the triaged thread and `providerId` null: by that, the thread finds its tasks.
   */
  evidence: obligationSourceSchema,
  /** Of mail and events: the account from which it was read, and when. */
  access: sourceAccessSchema.optional(),
  observedAt: offsetDateTimeSchema.optional(),
})
export type CaptureEvidence = z.infer<typeof captureEvidenceSchema>
