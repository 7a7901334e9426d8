import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import {
  DefaultFeedbackDraft,
  FeedbackLimits,
  feedbackDiagnosticSchema,
  feedbackDraftSchema,
  feedbackReceiptSchema,
  storedFeedbackAttachmentSchema,
} from '../../shared/records/feedback.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import { reportedPlatformSchema, usageEventSchema } from '../../shared/records/usageReports.ts'

const attachmentsSchema = z.array(storedFeedbackAttachmentSchema).max(FeedbackLimits.count)

/** Whose record it is: it is delivered under this account and installation only. */
const senderFields = { accountId: z.string(), installationId: z.uuid() }

const queuedEventSchema = z.object({ ...senderFields, event: usageEventSchema })
export type QueuedEvent = z.infer<typeof queuedEventSchema>

/** One submitted feedback. Once it is delivered, only its receipt and metadata remain. */
const feedbackOutboxItemSchema = z.object({
  id: z.uuid(),
  ...senderFields,
  appVersion: z.string(),
  platform: reportedPlatformSchema,
  draft: feedbackDraftSchema,
  diagnostic: feedbackDiagnosticSchema.nullable(),
  attachments: attachmentsSchema,
  receipt: feedbackReceiptSchema.nullable(),
  /** The code with which the service refused the submission for good. */
  failure: z.string().nullable(),
})
export type FeedbackOutboxItem = z.infer<typeof feedbackOutboxItemSchema>

const serviceStateSchema = z.object({
  /** Tells this installation from others of the same account. */
  installationId: z.uuid(),
  /** The usage events to send, oldest first. */
  reporting: z.array(queuedEventSchema),
  /** By account: how many events were lost and not yet reported as lost. */
  dropped: z.record(z.string(), countSchema),
  /** By account: the events that are sent only once for each feature, as `name:feature`. */
  milestones: z.record(z.string(), z.array(z.string()).max(100)),
  feedbackDraft: feedbackDraftSchema,
  feedbackDiagnostic: feedbackDiagnosticSchema.nullable(),
  feedbackAttachments: attachmentsSchema,
  /** What was submitted, oldest first. */
  feedback: z.array(feedbackOutboxItemSchema),
})
export type ServiceState = z.infer<typeof serviceStateSchema>

export const EmptyFeedback = {
  feedbackDraft: DefaultFeedbackDraft,
  feedbackDiagnostic: null,
  feedbackAttachments: [],
} satisfies Partial<ServiceState>

type Change = (state: ServiceState) => ServiceState

/** Keeps the usage events and the feedback that wait for delivery, in memory and in one file. */
export class ServiceStateStore {
  #file: RecordFile<typeof serviceStateSchema>
  #state: Promise<ServiceState> | undefined
  #saved: ServiceState | undefined
  #changes = new KeyedSerialQueue()

  constructor(path: string) {
    this.#file = new RecordFile(path, serviceStateSchema)
  }

  /** With a damaged file this fails until the next start, and the file stays as it is. */
  read() {
    this.#state ??= this.#load()
    return this.#state
  }

  /** Changes run one after the other. One that cannot be written did not happen. */
  change(change: Change) {
    return this.#changes.run('state', async () => {
      const state = change(await this.read())
      await this.#save(state)
      this.#state = Promise.resolve(state)
    })
  }

  /** Keeps what the service has answered, even while it cannot be written: it is a fact. */
  settle(change: Change) {
    return this.#changes.run('state', async () => {
      const state = change(await this.read())
      this.#state = Promise.resolve(state)
      await this.#save(state)
    })
  }

  async #load() {
    this.#saved = await this.#file.read()
    if (this.#saved) return this.#saved
    const state = {
      installationId: randomUUID(),
      reporting: [],
      dropped: {},
      milestones: {},
      ...EmptyFeedback,
      feedback: [],
    }
    await this.#save(state)
    return state
  }

  async #save(state: ServiceState) {
    if (state === this.#saved) return
    await this.#file.write(state)
    this.#saved = state
  }
}
