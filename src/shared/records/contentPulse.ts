import { Temporal } from 'temporal-polyfill'
import * as z from 'zod'
import { localDateOfInstant } from './calendar.ts'
import { contentPulsePreferencesSchema } from './contentPulsePreferences.ts'
import {
  type LinkedInAccount,
  linkedInAccountSchema,
  linkedInFailureSchema,
  linkedInPostUrlSchema,
  sourceCompletionStampSchema,
} from './linkedIn.ts'
import { routineProblemSchema } from './routineProgress.ts'
import {
  calendarDateSchema,
  countSchema,
  offsetDateTimeSchema,
  utcDateTimeSchema,
} from './scalars.ts'

const amountSchema = z.number().min(0)

/** A figure as a page showed it; null when it was unreadable. */
export const pulseMetricSchema = z
  .object({
    value: amountSchema,
    approximate: z.boolean(),
    display: z.string().min(1).max(80),
  })
  .nullable()
export type PulseMetric = z.infer<typeof pulseMetricSchema>

export const pulsePostSchema = z.object({
  id: z.string().min(1).max(500),
  url: linkedInPostUrlSchema,
  publishedDate: calendarDateSchema.nullable(),
  publishedAt: offsetDateTimeSchema.nullable(),
  topic: z.string().min(1).max(240),
  context: z.string().max(3000),
})
export type PulsePost = z.infer<typeof pulsePostSchema>

export const pulsePostMetricsSchema = z.object({
  impressions: pulseMetricSchema,
  comments: pulseMetricSchema,
  reactions: pulseMetricSchema,
  reposts: pulseMetricSchema,
})
export type PulsePostMetrics = z.infer<typeof pulsePostMetricsSchema>

/** How a post's impressions compare with the user's usual, from lowest to highest. */
export const ImpressionBands = [
  'Below usual',
  'Typical',
  'Above usual',
  'Well above usual',
] as const

const impressionBandSchema = z.enum([
  ...ImpressionBands,
  /** There are not enough comparable posts. */
  'Learning your baseline',
  /** The post is too young to compare. */
  'Still developing',
  'Impressions unavailable',
])
export type ImpressionBand = z.infer<typeof impressionBandSchema>

const impressionComparisonSchema = z.object({
  /** An `ImpressionBand`. */
  band: z.string(),
  basis: z.enum(['age-matched', 'historical-total', 'custom']).nullable(),
  /** The median impressions of the posts compared with. */
  baseline: amountSchema.nullable(),
  sampleSize: countSchema,
})
export type ImpressionComparison = z.infer<typeof impressionComparisonSchema>

/** The figures of one post at one time. */
const pulseObservationSchema = pulsePostMetricsSchema.extend({
  /** Of the scan and the post, so that a scan observes a post only once. */
  operationId: z.string(),
  postId: z.string(),
  observedAt: offsetDateTimeSchema,
  band: z.string().nullable(),
  /** Of the post's latest earlier observation. */
  previousBand: z.string().nullable(),
  comparison: impressionComparisonSchema.optional(),
})
export type PulseObservation = z.infer<typeof pulseObservationSchema>

export const followerObservationSchema = z.object({
  operationId: z.string(),
  observedAt: offsetDateTimeSchema,
  followers: pulseMetricSchema,
  /** As the page itself reported it. */
  reportedChange: z.object({ value: z.number(), period: z.string().min(1).max(120) }).nullable(),
})
export type FollowerObservation = z.infer<typeof followerObservationSchema>

/** What the AI reads from the recent figures. */
export const pulseInsightSchema = z.object({
  observation: z.string().min(1).max(600),
  nextStep: z.string().max(400),
})
export type PulseInsight = z.infer<typeof pulseInsightSchema>

const storedPulseInsightSchema = pulseInsightSchema.extend({
  /** Digest of what the insight was made from. */
  revision: z.string(),
  createdAt: utcDateTimeSchema,
})

const postIdsSchema = z.array(z.string())

/** A scan in progress. */
const pulseScanSchema = z.object({
  id: z.string(),
  from: calendarDateSchema,
  through: calendarDateSchema,
  startedAt: utcDateTimeSchema,
  /** Where the discovery of posts goes on. */
  cursor: z.string().max(4000).nullable(),
  /** All posts are discovered. */
  complete: z.boolean(),
  /** Discovered posts whose figures are still to be read. */
  pending: postIdsSchema,
  discovered: postIdsSchema,
  followersRead: z.boolean(),
})
export type PulseScan = z.infer<typeof pulseScanSchema>

export const contentPulseAccountSchema = z.object({
  account: linkedInAccountSchema,
  posts: z.array(pulsePostSchema),
  observations: z.array(pulseObservationSchema),
  followers: z.array(followerObservationSchema),
  scan: pulseScanSchema.nullable(),
  lastCheckedAt: utcDateTimeSchema.nullable(),
  completion: sourceCompletionStampSchema.optional(),
  /** The window and the posts of the last completed scan. */
  coverage: z
    .object({ from: calendarDateSchema, through: calendarDateSchema, postIds: postIdsSchema })
    .nullable(),
  insight: storedPulseInsightSchema.nullable(),
  failures: z.array(linkedInFailureSchema).optional(),
})
export type ContentPulseAccount = z.infer<typeof contentPulseAccountSchema>

export const newContentPulseAccount = (account: LinkedInAccount): ContentPulseAccount => ({
  account,
  posts: [],
  observations: [],
  followers: [],
  scan: null,
  lastCheckedAt: null,
  coverage: null,
  insight: null,
})

export const contentPulseStateSchema = z.object({
  version: z.literal(1),
  /** Counts the saved changes. */
  revision: countSchema,
  /** Work that began under another generation stops. */
  generation: countSchema,
  settings: contentPulsePreferencesSchema,
  accounts: z.array(contentPulseAccountSchema),
  problem: routineProblemSchema.nullable(),
})
export type ContentPulseState = z.infer<typeof contentPulseStateSchema>

export const defaultContentPulseState = (): ContentPulseState => ({
  version: 1,
  revision: 0,
  generation: 0,
  settings: contentPulsePreferencesSchema.parse({}),
  accounts: [],
  problem: null,
})

/** The state as the window receives it: of the selected account only. */
export const contentPulseViewSchema = contentPulseStateSchema.extend({
  selectedAccount: z.string().nullable(),
  candidate: linkedInAccountSchema.nullable(),
  timezone: z.string(),
  /** The insight was made from the current figures. */
  insightCurrent: z.boolean(),
})
export type ContentPulseView = z.infer<typeof contentPulseViewSchema>

type Publication = Pick<PulsePost, 'publishedAt' | 'publishedDate'>

export function postLocalDate({ publishedAt, publishedDate }: Publication, timeZone: string) {
  return publishedAt ? localDateOfInstant(publishedAt, timeZone) : publishedDate
}

/** In local days, at an instant; null when nobody knows when the post was published. */
export function postAgeDays(post: Publication, instant: string, timeZone: string) {
  const published = postLocalDate(post, timeZone)
  if (!published) return null
  return Temporal.PlainDate.from(published).until(localDateOfInstant(instant, timeZone)).days
}

export function medianValue(numbers: readonly number[]) {
  const sorted = numbers.toSorted((a, b) => a - b)
  const upper = sorted[Math.floor(sorted.length / 2)]
  if (upper === undefined) return null
  const lower = sorted[Math.floor((sorted.length - 1) / 2)] ?? upper
  return (lower + upper) / 2
}

/** The last observation of a post, or the last one up to an instant. */
export function latestPostObservation(
  { observations }: Pick<ContentPulseAccount, 'observations'>,
  postId: string,
  through?: string,
) {
  const end = through === undefined ? Number.POSITIVE_INFINITY : Date.parse(through)
  let latest: PulseObservation | undefined
  let latestTime = Number.NEGATIVE_INFINITY
  for (const observation of observations) {
    if (observation.postId !== postId) continue
    const time = Date.parse(observation.observedAt)
    if (time > end || time < latestTime) continue
    latest = observation
    latestTime = time
  }
  return latest
}
