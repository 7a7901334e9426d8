import * as z from 'zod'
import { routineProblemSchema } from './routineProgress.ts'
import {
  calendarDateSchema,
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  utcDateTimeSchema,
} from './scalars.ts'

const linkedInHost = 'www.linkedin.com'

/** An address on the LinkedIn website, of the kind that its path tells. */
const linkedInUrl = (path: RegExp) =>
  z.url({ protocol: /^https$/, abort: true }).refine((text) => {
    const { host, username, password, pathname } = new URL(text)
    return host === linkedInHost && !username && !password && path.test(pathname)
  })

export const linkedInUrlSchema = linkedInUrl(/^\//)
export const linkedInProfileUrlSchema = linkedInUrl(/^\/in\/[^/]+\/?$/)
export const linkedInConversationUrlSchema = linkedInUrl(/^\/messaging\/thread\/[^/]+\/?$/)
export const linkedInPostUrlSchema = linkedInUrl(
  /^\/(?:feed\/update\/urn:li:activity:[^/]+|posts\/[^/]+)\/?$/,
)

const linkedInNameSchema = z.string().min(1).max(200)

export const linkedInAccountSchema = z.object({
  profileUrl: linkedInProfileUrlSchema,
  name: linkedInNameSchema,
})
export type LinkedInAccount = z.infer<typeof linkedInAccountSchema>

/** Proves that a routine run finished one account. */
export const sourceCompletionStampSchema = z.object({
  operationId: hexDigestSchema,
  /** Of the run's AI profile. */
  profileRevision: hexDigestSchema,
  completedAt: offsetDateTimeSchema,
  evidenceRevision: hexDigestSchema,
})
export type SourceCompletionStamp = z.infer<typeof sourceCompletionStampSchema>

/** A conversation or post that could not be read or judged in one state of it. */
export const linkedInFailureSchema = z.object({
  /** Its address or id. */
  item: z.string(),
  /** Names the state: it is tried again once it has changed. */
  revision: z.string(),
  /** In how many runs it has failed. */
  runs: countSchema,
  /** The last of them. */
  operation: z.string(),
  problem: routineProblemSchema,
})
export type LinkedInFailure = z.infer<typeof linkedInFailureSchema>

const weekdays = { error: 'Enter from 1 to 20 weekdays.' }
const schedulingLink = { error: 'Enter a scheduling link that begins with “https://”.' }

/** The settings of LinkedIn Messages. */
export const linkedInMessagesPreferencesSchema = z.object({
  enabled: z.boolean().default(false),
  lookbackDays: z.literal([7, 14, 30]).default(7),
  /** How long the user waits for an answer before a conversation needs a follow-up. */
  followUpWeekdays: z.int(weekdays).min(1, weekdays).max(20, weekdays).default(5),
  suggestedReplies: z.boolean().default(true),
  /** Offered to people who ask to meet; empty for none. */
  schedulingUrl: z
    .union([z.literal(''), z.url({ protocol: /^https$/, abort: true })], schedulingLink)
    .default(''),
})
export type LinkedInMessagesPreferences = z.infer<typeof linkedInMessagesPreferencesSchema>

export const linkedInThreadRefSchema = z.object({
  url: linkedInConversationUrlSchema,
  activityAt: offsetDateTimeSchema,
})
export type LinkedInThreadRef = z.infer<typeof linkedInThreadRefSchema>

const messageIdSchema = z.string().min(1).max(1000)

const linkedInMessageSchema = z.object({
  id: messageIdSchema,
  direction: z.enum(['incoming', 'outgoing']),
  sender: linkedInNameSchema,
  at: offsetDateTimeSchema,
  text: z.string().max(20_000),
})
export type LinkedInMessage = z.infer<typeof linkedInMessageSchema>

/** A conversation as it was read. */
export const linkedInThreadEvidenceSchema = linkedInThreadRefSchema.extend({
  /** The other person. */
  sender: linkedInNameSchema,
  messages: z.array(linkedInMessageSchema).min(1).max(100),
})
export type LinkedInThreadEvidence = z.infer<typeof linkedInThreadEvidenceSchema>

const judgmentTextSchema = z.string().min(1).max(500)
const draftSchema = z.string().max(5000)

/** What the AI thinks of a conversation, with the words that it rests on. */
export const linkedInJudgmentSchema = z.object({
  category: z.enum(['needs-reply', 'follow-up', 'low-priority']),
  summary: judgmentTextSchema,
  reason: judgmentTextSchema,
  /** The suggested reply. */
  draft: draftSchema,
  evidenceMessageId: messageIdSchema,
  /** An exact excerpt of that message. */
  evidenceQuote: z.string().min(1).max(1000),
  unansweredRequest: z.boolean(),
  resolved: z.boolean(),
  /** A date that the conversation itself names. */
  followUpAfter: calendarDateSchema.nullable(),
})
export type LinkedInJudgment = z.infer<typeof linkedInJudgmentSchema>

const revisionSchema = z.string()

const linkedInThreadReviewSchema = z.object({
  evidence: linkedInThreadEvidenceSchema,
  /** Digest of the messages. */
  revision: revisionSchema,
  /** The `revision` that was judged. */
  judgedRevision: revisionSchema.nullable(),
  judgment: linkedInJudgmentSchema.nullable(),
  /** The reply that the user sees. */
  draft: draftSchema,
  draftEdited: z.boolean(),
  /** Counts the user's edits and the suggested drafts. */
  editRevision: countSchema,
  /** The `revision` with which the user was done. */
  handledRevision: revisionSchema.nullable(),
  snoozedUntil: utcDateTimeSchema.nullable(),
  muted: z.boolean(),
  /** The user asked for another suggested reply. */
  regenerate: z.boolean().default(false),
})
export type LinkedInThreadReview = z.infer<typeof linkedInThreadReviewSchema>

export const newLinkedInThreadReview = (
  evidence: LinkedInThreadEvidence,
  revision: string,
): LinkedInThreadReview => ({
  evidence,
  revision,
  judgedRevision: null,
  judgment: null,
  draft: '',
  draftEdited: false,
  editRevision: 0,
  handledRevision: null,
  snoozedUntil: null,
  muted: false,
  regenerate: false,
})

export const linkedInAccountReviewSchema = z.object({
  account: linkedInAccountSchema,
  threads: z.array(linkedInThreadReviewSchema),
  /** Discovered and not yet read. */
  pending: z.array(linkedInThreadRefSchema),
  /** Where discovery goes on, within the window from `scanFrom` to `scanThrough`. */
  cursor: z.string().max(4000).nullable(),
  scanFrom: utcDateTimeSchema.nullable(),
  scanThrough: utcDateTimeSchema.nullable(),
  discoveryComplete: z.boolean(),
  discoveryPageSize: z.int().min(1).max(5).optional(),
  lastCheckedAt: utcDateTimeSchema.nullable(),
  completion: sourceCompletionStampSchema.optional(),
  failures: z.array(linkedInFailureSchema).optional(),
})
export type LinkedInAccountReview = z.infer<typeof linkedInAccountReviewSchema>

export const newLinkedInAccountReview = (account: LinkedInAccount): LinkedInAccountReview => ({
  account,
  threads: [],
  pending: [],
  cursor: null,
  scanFrom: null,
  scanThrough: null,
  discoveryComplete: false,
  lastCheckedAt: null,
})

/** LinkedIn Messages in a workspace, with the account selection that all LinkedIn work shares. */
export const linkedInMessagesStateSchema = z.object({
  version: z.literal(1),
  settings: linkedInMessagesPreferencesSchema,
  /** A profile address. */
  selectedAccount: z.string().nullable(),
  /** Signed in to the browser, but not selected. */
  candidate: linkedInAccountSchema.nullable(),
  accounts: z.array(linkedInAccountReviewSchema),
  /** The routine's last problem. */
  problem: routineProblemSchema.nullable(),
})
export type LinkedInMessagesState = z.infer<typeof linkedInMessagesStateSchema>

export const defaultLinkedInMessagesState = (): LinkedInMessagesState => ({
  version: 1,
  settings: linkedInMessagesPreferencesSchema.parse({}),
  selectedAccount: null,
  candidate: null,
  accounts: [],
  problem: null,
})

/** Whether a LinkedIn routine can run with an AI runtime, and what it is doing. */
export const linkedInReadinessSchema = z.object({
  providerId: z.string(),
  browserReady: z.boolean(),
  activity: z
    .enum(['running', 'queued', 'network', 'capacity', 'recovery', 'idle', 'paused', 'scheduled'])
    .nullable(),
  message: z.string().nullable(),
})
export type LinkedInReadiness = z.infer<typeof linkedInReadinessSchema>

/** What the user does with one conversation, as the window last saw it. */
export const linkedInEditRequestSchema = z.object({
  /** The selected account's profile address. */
  account: z.string(),
  url: linkedInConversationUrlSchema,
  /** The `editRevision` and the `revision` that the window last read. */
  expectedRevision: countSchema,
  sourceRevision: revisionSchema,
  action: z.enum(['draft', 'done', 'restore', 'snooze', 'mute', 'unmute', 'regenerate']),
  draft: draftSchema.optional(),
})
export type LinkedInEditRequest = z.infer<typeof linkedInEditRequestSchema>
