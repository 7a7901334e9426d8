import * as z from 'zod'
import { sourceFailureSchema } from '../errors/sourceFailure.ts'
import { collectionProofSchema } from './collectionProof.ts'
import { countSchema, emailAddressSchema, offsetDateTimeSchema } from './scalars.ts'
import { emailTaskLinkSchema } from './tasks.ts'
import { trimmedText } from './trimmedText.ts'

const refSchema = z.string().min(1).max(1000)
const refsSchema = z.array(refSchema)
const timeOrNeverSchema = offsetDateTimeSchema.nullable()
const subjectSchema = z.string().max(2000)
const bodySchema = z.string().max(60_000)
const resourceUriSchema = z.string().min(1).max(4000)
/** A position may hold all the parts into which a full mailbox was divided. */
const cursorSchema = z.string().max(1_000_000).nullable()

export const mailAddressSchema = z.strictObject({
  address: emailAddressSchema,
  name: z.string().max(300),
})
export type MailAddress = z.infer<typeof mailAddressSchema>

/** A mailbox that mail work may read. */
export const mailAccountSchema = z.strictObject({
  /** The external account. */
  accountId: refSchema,
  address: emailAddressSchema,
  provider: z.enum(['gmail', 'microsoft-mail']),
  canSaveDraft: z.boolean(),
})
export type MailAccount = z.infer<typeof mailAccountSchema>

export const mailMessageSchema = z.strictObject({
  messageId: refSchema,
  sentAt: offsetDateTimeSchema,
  from: mailAddressSchema,
  to: z.array(mailAddressSchema),
  cc: z.array(mailAddressSchema),
  subject: subjectSchema,
  text: bodySchema,
  markdown: bodySchema.optional(),
  bodyStatus: z.enum(['available', 'empty', 'unavailable']).optional(),
  /** Where the connector reads the message again. */
  resourceUri: resourceUriSchema.nullable().optional(),
  internetMessageId: refSchema.nullable().optional(),
  /** Sent by somebody else than the mailbox's owner. */
  incoming: z.boolean(),
  unread: z.boolean(),
})
export type MailMessage = z.infer<typeof mailMessageSchema>

export const mailThreadSchema = z.strictObject({
  threadId: refSchema,
  accountId: refSchema,
  /** A message's id where the provider gave no thread id. */
  providerThreadId: refSchema,
  accountIdentity: refSchema,
  subject: subjectSchema,
  /** Oldest first. */
  messages: z.array(mailMessageSchema).min(1).max(500),
  latestAt: offsetDateTimeSchema,
  /** Changes with new incoming mail only. */
  incomingVersion: z.string(),
  /** Changes with every message, but not when a body is read. */
  sourceRevision: refSchema,
  /** The thread in the provider's web client. */
  openUrl: z.url().nullable(),
  /** Every message is there, with its whole text. */
  complete: z.boolean(),
})
export type MailThread = z.infer<typeof mailThreadSchema>

/** What to read again for one thread. */
export const mailReadTargetSchema = z.strictObject({
  providerThreadId: refSchema.nullable(),
  messageIds: refsSchema.max(500),
  resourceUris: z.array(resourceUriSchema).max(500).optional(),
  internetMessageIds: refsSchema.max(500).optional(),
})
export type MailReadTarget = z.infer<typeof mailReadTargetSchema>

/** Unfinished triage work of an account, to be tried again. */
const emailRecoveryItemSchema = z.strictObject({
  id: refSchema,
  kind: z.enum(['scan', 'read', 'classification']),
  threadId: refSchema.nullable(),
  target: mailReadTargetSchema.nullable(),
  failure: sourceFailureSchema,
  retryMode: z.enum(['automatic', 'manual']).optional(),
})
export type EmailRecoveryItem = z.infer<typeof emailRecoveryItemSchema>

/** In the order in which the threads are listed. */
export const triageDispositionSchema = z.enum(['needs-attention', 'worth-knowing', 'not-surfaced'])
export type TriageDisposition = z.infer<typeof triageDispositionSchema>

export const triageClassificationSchema = z.strictObject({
  disposition: triageDispositionSchema,
  /** For the user. */
  reason: trimmedText(1000),
  /** Within the disposition, the lowest first. */
  rank: z.int().min(0).max(10_000),
})
export type TriageClassification = z.infer<typeof triageClassificationSchema>

export const replyModeSchema = z.enum(['reply', 'reply-all'])
export type ReplyMode = z.infer<typeof replyModeSchema>

/** The reply that the user prepares here; it may be saved into the mailbox, but is never sent. */
export const replyDraftSchema = z.strictObject({
  /** New at every edit. */
  revision: refSchema,
  body: bodySchema,
  mode: replyModeSchema,
  to: z.array(mailAddressSchema),
  cc: z.array(mailAddressSchema),
  /** The state of the thread that the draft answers. */
  sourceRevision: refSchema,
  updatedAt: offsetDateTimeSchema,
  mailboxDraftId: refSchema.nullable(),
  /** Identifies the last save into the mailbox. */
  mailboxRevision: refSchema.nullable(),
  saveState: z.enum(['local', 'saving', 'saved', 'uncertain', 'failed']),
  /** The save that is under way or was last begun, and the revision that it saves. */
  operationId: refSchema.nullable(),
  operationRevision: refSchema.nullable(),
})
export type ReplyDraft = z.infer<typeof replyDraftSchema>

export const emailTriageRecordSchema = z.strictObject({
  thread: mailThreadSchema,
  classification: triageClassificationSchema.nullable(),
  /** The classification holds only while the thread still has this `sourceRevision`. */
  classifiedRevision: refSchema.nullable(),
  classifiedAt: timeOrNeverSchema,
  /** Of the memory used for the classification; empty without any. */
  contextRevision: z.string(),
  /** The messages whose bodies were read. */
  readMessageIds: refsSchema.max(500).default([]),
  /** The `incomingVersion` that the user dismissed: newer incoming mail brings the thread back. */
  dismissedThrough: z.string().nullable(),
  draft: replyDraftSchema.nullable(),
})
export type EmailTriageRecord = z.infer<typeof emailTriageRecordSchema>

export function isTriageRecordDismissed(record: Pick<EmailTriageRecord, 'dismissedThrough'>) {
  return record.dismissedThrough !== null
}

export const emailTriageAccountStateSchema = z.strictObject({
  /** The most threads to classify at once; 15 when absent. */
  reviewBatchLimit: z.int().min(1).max(15).optional(),
  accountId: refSchema.optional(),
  account: mailAccountSchema.optional(),
  /** Of the last check. */
  failures: z.array(sourceFailureSchema).max(64).optional(),
  recovery: z.array(emailRecoveryItemSchema).default([]),
  checkedAt: timeOrNeverSchema,
  lastCompletedAt: timeOrNeverSchema,
  /** Where the next ordinary scan begins. */
  scanSince: timeOrNeverSchema,
  /** Where an unfinished scan goes on. */
  cursor: cursorSchema,
  collection: collectionProofSchema.optional(),
  state: z.enum(['never-checked', 'ready', 'partial', 'unavailable']),
})
export type EmailTriageAccountState = z.infer<typeof emailTriageAccountStateSchema>

/** The state of an account that was never checked. */
export const defaultEmailTriageAccountState = (): EmailTriageAccountState => ({
  recovery: [],
  checkedAt: null,
  lastCompletedAt: null,
  scanSince: null,
  cursor: null,
  state: 'never-checked',
})

/** A window of past mail to triage. */
export const mailHistoryRangeSchema = z.strictObject({
  from: offsetDateTimeSchema,
  through: offsetDateTimeSchema,
  cursor: cursorSchema,
  completedAt: timeOrNeverSchema,
})
export type MailHistoryRange = z.infer<typeof mailHistoryRangeSchema>

/** How a recovery item ended. */
export const completedRecoverySchema = z.strictObject({
  accountIdentity: refSchema,
  completedAt: offsetDateTimeSchema,
  disposition: z.enum([
    /** The thread's classification is current. */
    'reviewed',
    /** A scan completed. */
    'coverage',
    /** The messages turned out to be drafts. */
    'retired',
    /** There is no current result, and the gap stays on record. */
    'retained-gap',
  ]),
  threadId: refSchema.nullable(),
  sourceRevision: refSchema.nullable(),
})
export type CompletedRecovery = z.infer<typeof completedRecoverySchema>

/** The threads that the setup's e-mail review covers. */
export const triageSetupReviewSchema = z.strictObject({
  journeyId: refSchema,
  /** Reviewed so far. */
  threadIds: refsSchema,
  /** To review, those already reviewed included. */
  targetThreadIds: refsSchema.default([]),
})
export type TriageSetupReview = z.infer<typeof triageSetupReviewSchema>

/** The triage state of a workspace. */
export const emailTriageFileSchema = z.strictObject({
  version: z.literal(1),
  setupReview: triageSetupReviewSchema.nullable().default(null),
  /** By thread id. */
  records: z.record(z.string(), emailTriageRecordSchema),
  /** By account identity. */
  accounts: z.record(z.string(), emailTriageAccountStateSchema),
  /** By a digest of the account identity and the range. */
  historyRanges: z.record(z.string(), mailHistoryRangeSchema).default({}),
  /** By the id of the recovery item. */
  completedRecovery: z.record(z.string(), completedRecoverySchema).default({}),
  /** From the id of a thread that was merged away to the thread that took it in. */
  aliases: z.record(z.string(), refSchema).default({}),
})
export type EmailTriageFile = z.infer<typeof emailTriageFileSchema>

export const defaultEmailTriageFile = (): EmailTriageFile => ({
  version: 1,
  setupReview: null,
  records: {},
  accounts: {},
  historyRanges: {},
  completedRecovery: {},
  aliases: {},
})

/** Whether the selected AI runtime can read the user's mail, and why not. */
const mailSourceStateSchema = z.enum([
  'ready',
  /** The accounts are still being discovered. */
  'checking',
  'unavailable',
  /** The runtime has no mail connector. */
  'not-connected',
  /** There are accounts, but the user included none. */
  'not-selected',
  'read-disabled',
])
export type MailSourceState = z.infer<typeof mailSourceStateSchema>

/** The triage list as the window shows it, with shortened texts. */
export const emailTriageViewSchema = z.strictObject({
  /** By thread id: the tasks and suggestions that cite the thread. */
  taskLinks: z.record(z.string(), z.array(emailTaskLinkSchema)).optional(),
  sourceState: mailSourceStateSchema,
  accounts: z.array(mailAccountSchema.extend({ status: emailTriageAccountStateSchema })),
  items: z.array(emailTriageRecordSchema),
  dismissed: z.array(emailTriageRecordSchema),
  drafts: z.array(emailTriageRecordSchema),
  /** The threads that are not classified yet. */
  pending: countSchema,
})
export type EmailTriageView = z.infer<typeof emailTriageViewSchema>

export const emailThreadDetailSchema = z.strictObject({
  account: mailAccountSchema,
  record: emailTriageRecordSchema,
})
export type EmailThreadDetail = z.infer<typeof emailThreadDetailSchema>

export const draftEditRequestSchema = z.strictObject({
  threadId: refSchema,
  /** The draft that the editor last read; null when there was none. */
  expectedRevision: refSchema.nullable(),
  body: bodySchema,
  mode: replyModeSchema,
  /** The thread's `sourceRevision` that the user saw while editing. */
  reviewedSourceRevision: refSchema.optional(),
})
export type DraftEditRequest = z.infer<typeof draftEditRequestSchema>
