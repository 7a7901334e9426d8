import * as z from 'zod'
import { serviceErrorCodeSchema } from '../errors/ServiceError.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const feedbackDraftSchema = z.strictObject({
  category: z.enum(['problem', 'suggestion', 'question']),
  description: z.string().max(12_000),
})
export type FeedbackDraft = z.infer<typeof feedbackDraftSchema>

/** The draft before anything is written. */
export const DefaultFeedbackDraft: Readonly<FeedbackDraft> = {
  category: 'problem',
  description: '',
}

export const FeedbackLimits = {
  /** Attachments of one feedback. */
  count: 5,
  fileBytes: 5_242_880,
  /** All attachments together with the attached diagnostics. */
  totalBytes: 10_485_760,
  /** Characters of one attachment, or of the diagnostics, as Base64. */
  base64Length: 7_340_032,
} as const

const base64Schema = z.string().max(FeedbackLimits.base64Length)

/** An attachment as the window hands it in. */
export const feedbackAttachmentSchema = z.strictObject({
  // A name that could lead out of a folder, or hide what it is, is refused.
  name: trimmedText(160).regex(/^[^/\\\u0000-\u001f\u007f]*$/),
  mediaType: trimmedText(120, 3).regex(/^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/i),
  base64: base64Schema,
})
export type FeedbackAttachment = z.infer<typeof feedbackAttachmentSchema>

export const storedFeedbackAttachmentSchema = feedbackAttachmentSchema.extend({
  id: z.uuid(),
  /** Of the file's bytes. */
  sha256: hexDigestSchema,
  bytes: z.int().min(1).max(FeedbackLimits.fileBytes),
})
export type StoredFeedbackAttachment = z.infer<typeof storedFeedbackAttachmentSchema>

const listedFeedbackAttachmentSchema = storedFeedbackAttachmentSchema.omit({
  base64: true,
  sha256: true,
})
export type ListedFeedbackAttachment = z.infer<typeof listedFeedbackAttachmentSchema>

/** A diagnostics export that the user reviewed and attached. */
export const feedbackDiagnosticSchema = z.object({
  sha256: hexDigestSchema,
  base64: base64Schema,
})
export type FeedbackDiagnostic = z.infer<typeof feedbackDiagnosticSchema>

/** The service has taken a submission. */
export const feedbackReceiptSchema = z.strictObject({
  id: z.uuid(),
  /** For the user. */
  reference: z.string(),
  status: z.string(),
  submittedAt: utcDateTimeSchema,
})
export type FeedbackReceipt = z.infer<typeof feedbackReceiptSchema>

const feedbackOutboxViewSchema = z.strictObject({
  id: z.uuid(),
  status: z.enum(['waiting', 'failed', 'submitted']),
  reference: z.string().nullable(),
  failure: serviceErrorCodeSchema.nullable(),
})
export type FeedbackOutboxView = z.infer<typeof feedbackOutboxViewSchema>

/** What the window is shown of the draft and of what was sent. */
export const feedbackStateSchema = z.strictObject({
  draft: feedbackDraftSchema,
  attachments: z.array(listedFeedbackAttachmentSchema).max(FeedbackLimits.count),
  hasDiagnostic: z.boolean(),
  /** 0 without an attached export. */
  diagnosticBytes: countSchema,
  /** Oldest first. */
  pending: z.array(feedbackOutboxViewSchema),
})
export type FeedbackState = z.infer<typeof feedbackStateSchema>
