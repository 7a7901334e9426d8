/*
 * Boils an account's summary down to the JSON text that the insight is written from and whose hash
 * shows whether it is still current.
 */
import { summarizeContentPulse } from '../../shared/linkedin/summarizeContentPulse.ts'
import type { ContentPulseAccount } from '../../shared/records/contentPulse.ts'
import type { ContentPulsePreferences } from '../../shared/records/contentPulsePreferences.ts'

/**
 * Further posts are left out of the text; they affect the insight only through the figures for the
 * whole, such as the sample size.
 */
const mostPosts = 30

/** What an insight is written from. The text is hashed, so the order of its fields matters. */
export function contentPulseInsightFacts(
  account: ContentPulseAccount,
  preferences: ContentPulsePreferences,
  asOf: string,
  timeZone: string,
) {
  const summary = summarizeContentPulse(account, preferences, asOf, timeZone)
  const { from, through, sampleSize, top, median, approximate, followers, delta } = summary
  const { scan } = account
  // The insight is written while the scan is still open, but complete with nothing pending. That
  // gives false, just as the null after closing does, so closing alone doesn't make the insight
  // stale.
  const isUnfinished = scan !== null && (!scan.complete || scan.pending.length > 0)
  const { comparison, thresholds } = preferences
  return JSON.stringify({
    from,
    through,
    partial: summary.unplacedPosts > 0 || isUnfinished,
    sampleSize,
    top,
    median,
    approximate,
    followers: followers?.followers ?? null,
    followerChange: delta,
    comparison,
    thresholds,
    posts: summary.posts.slice(0, mostPosts).map(({ post, observation, ...place }) => ({
      id: post.id,
      topic: post.topic,
      context: post.context,
      date: post.publishedDate,
      impressions: observation.impressions,
      comments: observation.comments,
      reactions: observation.reactions,
      reposts: observation.reposts,
      band: place.band,
      comparison: place.comparison,
    })),
  })
}
