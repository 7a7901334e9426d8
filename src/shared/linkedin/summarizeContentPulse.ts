/*
 * Sums up the posts published in the last followed days, with the band of each, the highest and
 * the median impressions, and the change in followers. One PostHistory serves the choice of posts,
 * their bands and the follower dates, so all of them agree on what a local day is. Nothing
 * observed after `asOf` is used for the posts, while the followers come from the latest readable
 * count of the account.
 */
import {
  type ContentPulseAccount,
  type FollowerObservation,
  type ImpressionComparison,
  medianValue,
  type PulseObservation,
  type PulsePost,
} from '../records/contentPulse.ts'
import type { ContentPulsePreferences } from '../records/contentPulsePreferences.ts'
import { bandAmong } from './impressionBand.ts'
import { dateOfDay, PostHistory } from './PostHistory.ts'

export interface SummarizedPost {
  post: PulsePost
  observation: PulseObservation
  /** As of now: other posts may have changed it since the observation. */
  band: string
  comparison: ImpressionComparison
}

export interface ContentPulseSummary {
  /** The newest first. */
  posts: SummarizedPost[]
  /** The first and the last local day that are followed. */
  from: string
  through: string
  /** Of the impressions. */
  top: number | null
  /**
   * Null, like `top`, when no post has readable impressions.
   */
  median: number | null
  /**
   * True as soon as one of the numbers is approximate, since such numbers count in `top` and
   * `median` too.
   */
  approximate: boolean
  /**
   * Posts with readable impressions, which can be fewer than `posts`.
   */
  sampleSize: number
  followers?: FollowerObservation
  /** How many followers came within a week. */
  delta: { value: number; from: string; through: string } | null
  /** Nobody knows when these were published. */
  unplacedPosts: number
  /** All posts of these days have been looked for. */
  complete: boolean
}

/** How the posts of the followed days do. */
export function summarizeContentPulse(
  account: ContentPulseAccount,
  preferences: ContentPulsePreferences,
  asOf: string,
  timeZone: string,
): ContentPulseSummary {
  const history = new PostHistory(account, timeZone)
  const lastDay = history.dayOf(asOf)
  // The last day counts itself, hence the 1: 14 days up to March 31 begin on March 18.
  const firstDay = lastDay - preferences.trackingDays + 1
  const [from, through] = [dateOfDay(firstDay), dateOfDay(lastDay)]
  // Posts without a publication day cannot be assigned to the followed days and appear only in
  // `unplacedPosts`. Posts of one day keep the account's order.
  const posts = history.posts
    .flatMap(({ post, publishedDay: day }) =>
      day !== null && day >= firstDay && day <= lastDay ? { post, day } : [],
    )
    .sort((a, b) => b.day - a.day)
    .flatMap(({ post }) => {
      const observation = history.latest(post.id, asOf)
      // A post that was never observed up to `asOf` has nothing to show and is dropped, even
      // though its day is followed.
      if (!observation) return []
      const comparison = bandAmong(history, { post, observation, preferences, asOf })
      return { post, observation, band: comparison.band, comparison }
    })
  const impressions = posts.flatMap(({ observation }) => observation.impressions ?? [])
  const values = impressions.map(({ value }) => value)
  const { scan, coverage } = account
  // Counted over the whole account: any of these could belong to the followed days, so a single
  // one keeps the summary from being complete.
  const unplacedPosts = history.posts.filter(({ publishedDay }) => publishedDay === null).length
  // Dates written as year, month and day sort as text in the order of time, so comparing the
  // strings is enough.
  const isCovered = coverage && coverage.from <= from && coverage.through >= through
  return {
    posts,
    from,
    through,
    unplacedPosts,
    top: values.length ? Math.max(...values) : null,
    median: medianValue(values),
    approximate: impressions.some(({ approximate }) => approximate),
    sampleSize: values.length,
    ...followersOf(account, history),
    complete: !scan && unplacedPosts === 0 && Boolean(isCovered),
  }
}

/**
 * The result is spread into the summary, so `followers` is missing altogether when no count was
 * ever readable.
 */
function followersOf({ followers: observed }: ContentPulseAccount, history: PostHistory) {
  // `filter` makes a new array, so sorting it leaves the account's own list as it was.
  const readable = observed
    .filter(({ followers }) => followers)
    .sort((a, b) => Date.parse(a.observedAt) - Date.parse(b.observedAt))
  const followers = readable.at(-1)
  if (!followers) return { delta: null }
  const day = history.dayOf(followers.observedAt)
  // Only a count from exactly seven local days before will do, the last exact one of that day.
  // With counts from six and eight days before, there is no delta.
  const earlier = readable.findLast(
    (each) => !each.followers?.approximate && history.dayOf(each.observedAt) === day - 7,
  )
  if (!earlier || followers.followers!.approximate) return { followers, delta: null }
  const value = followers.followers!.value - earlier.followers!.value
  const delta = { value, from: earlier.observedAt, through: followers.observedAt }
  return { followers, delta }
}
