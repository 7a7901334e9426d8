import * as z from 'zod'
import { asMap } from '../../../shared/asMap.ts'
import { LongWork } from '../../../shared/node/LongWork.ts'
import {
  completedRecoverySchema,
  defaultEmailTriageFile,
  type EmailTriageRecord,
  emailTriageAccountStateSchema,
  emailTriageFileSchema,
  emailTriageRecordSchema,
  mailHistoryRangeSchema,
  type ReplyDraft,
  replyDraftSchema,
  triageSetupReviewSchema,
} from '../../../shared/records/emailTriage.ts'

/** What `state.json` holds: the threads lie beside it, the drafts of their replies here. */
export const triageFrameSchema = emailTriageFileSchema.extend({
  /** By thread id. */
  drafts: z.record(z.string(), replyDraftSchema).default({}),
})
export type TriageFrame = z.infer<typeof triageFrameSchema>

export const emptyFrame = (): TriageFrame => ({ ...defaultEmailTriageFile(), drafts: {} })

/**
 * What is whole of a file's text; nothing when it is no such file at all. One bad entry must not
 * cost the others, and an earlier file has all threads in it.
 */
export async function readTriageFile(text: string): Promise<TriageFrame | undefined> {
  let file: Record<string, unknown> | undefined
  try {
    file = asMap(JSON.parse(text))
  } catch {
    return undefined
  }
  if (file?.version !== 1) return undefined
  const records = await wholeEntries(file.records, emailTriageRecordSchema)
  return {
    version: 1,
    setupReview: triageSetupReviewSchema.safeParse(file.setupReview).data ?? null,
    records: Object.fromEntries(
      Object.entries(records).filter(([threadId, { thread }]) => thread.threadId === threadId),
    ),
    accounts: await wholeEntries(file.accounts, emailTriageAccountStateSchema),
    historyRanges: await wholeEntries(file.historyRanges, mailHistoryRangeSchema),
    completedRecovery: await wholeEntries(file.completedRecovery, completedRecoverySchema),
    aliases: emailTriageFileSchema.shape.aliases.safeParse(file.aliases).data ?? {},
    drafts: await wholeEntries(file.drafts, replyDraftSchema),
  }
}

async function wholeEntries<Schema extends z.ZodType>(map: unknown, schema: Schema) {
  const whole: Record<string, z.output<Schema>> = {}
  const work = new LongWork()
  for (const [key, entry] of Object.entries(asMap(map) ?? {})) {
    if (work.isPauseDue) await work.pause()
    const { success, data } = schema.safeParse(entry)
    if (success) whole[key] = data
  }
  return whole
}

/** Moves the drafts of these records to where they are kept. */
export function takeDrafts(
  records: Record<string, EmailTriageRecord>,
  drafts: Record<string, ReplyDraft>,
) {
  for (const [threadId, { draft }] of Object.entries(records)) {
    if (draft) drafts[threadId] = draft
    else delete drafts[threadId]
  }
}
