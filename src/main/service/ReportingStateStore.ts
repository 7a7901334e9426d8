import { mkdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import {
  FeedbackLimits,
  feedbackDiagnosticSchema,
  feedbackDraftSchema,
  feedbackReceiptSchema,
  storedFeedbackAttachmentSchema,
} from '../../shared/records/feedback.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import { reportedPlatformSchema, usageEventSchema } from '../../shared/records/usageReports.ts'
import { writeFileAtomically } from '../../shared/storage/writeFileAtomically.ts'

const attachmentsSchema = z
  .array(storedFeedbackAttachmentSchema)
  .max(FeedbackLimits.count)
  .default([])

/** One submitted feedback. Once it is delivered, only its receipt and metadata remain. */
export const feedbackOutboxEntrySchema = z.object({
  id: z.uuid(),
  appVersion: z.string(),
  platform: reportedPlatformSchema,
  draft: feedbackDraftSchema,
  diagnostic: feedbackDiagnosticSchema.nullable(),
  attachments: attachmentsSchema,
  receipt: feedbackReceiptSchema.nullable(),
  /** The code with which the service refused the submission for good. */
  failure: z.string().nullable(),
})
export type FeedbackOutboxEntry = z.infer<typeof feedbackOutboxEntrySchema>

export const reportingStateSchema = z.object({
  /** The usage events to send, oldest first. */
  reporting: z.array(usageEventSchema),
  /** Events lost and not yet reported as lost. */
  dropped: countSchema,
  feedbackDraft: feedbackDraftSchema,
  /** The events that are sent only once for each feature: the name, a colon and the feature. */
  milestones: z.array(z.string()).max(100),
  feedbackDiagnostic: feedbackDiagnosticSchema.nullable(),
  feedbackAttachments: attachmentsSchema,
  /** What was submitted, oldest first. */
  feedback: z.array(feedbackOutboxEntrySchema),
})
export type ReportingState = z.infer<typeof reportingStateSchema>

/** Keeps the usage events and the feedback that wait for delivery. */
export class ReportingStateStore {
  #path: string

  constructor(path: string) {
    this.#path = path
  }

  /** Nothing when no state was saved yet; a damaged file fails, so that it is not overwritten. */
  async load() {
    const text = await readFile(this.#path, 'utf8').catch((failure) => {
      if (systemErrorCode(failure) === 'ENOENT') return undefined
      throw failure
    })
    return text === undefined ? undefined : reportingStateSchema.parse(JSON.parse(text))
  }

  async save(state: ReportingState) {
    const text = JSON.stringify(reportingStateSchema.parse(state))
    // Without waiting: of two saves at the same time, the later one must be written last.
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 })
    await writeFileAtomically(this.#path, text)
  }
}
