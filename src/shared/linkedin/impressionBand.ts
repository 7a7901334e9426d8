/*
 * Places the impressions of one observed post in a band, by limits the user has set or by the
 * median of the user's other posts. It first compares with what earlier posts had at the same age,
 * and falls back on the totals of settled posts once the post is a week old. Whatever cannot be
 * compared gets a band that says why, without a basis. All day arithmetic goes through a
 * PostHistory, which callers with many posts should build once and share.
 */
import {
  type ContentPulseAccount,
  type ImpressionBand,
  ImpressionBands,
  type ImpressionComparison,
  medianValue,
  type PulseObservation,
  type PulsePost,
} from '../records/contentPulse.ts'
import type { ContentPulsePreferences } from '../records/contentPulsePreferences.ts'
import { PostHistory } from './PostHistory.ts'

interface ObservedPost {
  post: PulsePost
  observation: PulseObservation
  preferences: ContentPulsePreferences
  /** Up to when other posts count; otherwise the time of the observation. */
  asOf?: string
}

/** Before that, a post has too few impressions to say anything. */
const firstComparedAge = 2
/** From then on, a post has most of its impressions. */
const settledAge = 7
const comparedDays = 90
const smallestSample = 5
/** Of the usual impressions: where a post is typical, above usual and well above usual. */
const ratios = [0.5, 1.5, 3]

/** How a post's impressions compare with what the user's posts usually get. */
export function impressionBand(
  account: ContentPulseAccount,
  observed: ObservedPost,
  timeZone: string,
): ImpressionComparison {
  // This builds a new history for every call; for many posts of one account, make one and call
  // `bandAmong`.
  return bandAmong(new PostHistory(account, timeZone), observed)
}

/**
 * The order of the checks matters. Custom limits come before the check for a publication date and
 * an exact value, since they need neither, but a post known to be too young is held back even from
 * them.
 */
export function bandAmong(
  history: PostHistory,
  { post, observation, preferences, asOf = observation.observedAt }: ObservedPost,
): ImpressionComparison {
  const { observedAt, impressions } = observation
  const { comparison, thresholds } = preferences
  const published = history.publishedDay(post)
  const age = published === null ? null : history.dayOf(observedAt) - published
  if (age !== null && age < firstComparedAge) return unplaced('Still developing')
  if (!impressions) return unplaced('Impressions unavailable')
  const { value, approximate } = impressions
  if (comparison === 'custom' && thresholds) {
    return { ...unplaced(bandReaching(thresholds, value)), basis: 'custom' }
  }
  // A shortened number is no exact measure, and without a publication day there is no age to
  // compare at.
  if (published === null || age === null || approximate) return unplaced('Learning your baseline')

  const others = history.posts.filter((other) => other.post.id !== post.id)
  // Each earlier post is looked up on the day it was as old as this one is now. If this post came
  // out on day 100 and was seen on day 103, one from day 90 counts with its last observation of
  // day 93; without one on that very day it is left out.
  const sameAge = others.flatMap(({ post: { id }, publishedDay }) => {
    const isEarlier =
      publishedDay !== null && publishedDay < published && publishedDay >= published - comparedDays
    return isEarlier ? exactImpressions(history.latest(id, observedAt, publishedDay + age)) : []
  })
  if (sameAge.length >= smallestSample) return place(value, sameAge, 'age-matched')
  // Before that age, totals of older posts would make nearly every new post look weak.
  if (age < settledAge) return unplaced('Still developing')

  // `asOf` may be later than the observation, so the window and the totals can include posts newer
  // than this one.
  const today = history.dayOf(asOf)
  const settled = others.flatMap(({ post: { id }, publishedDay }) => {
    if (publishedDay === null || publishedDay > today || publishedDay <= today - comparedDays) {
      return []
    }
    const latest = history.latest(id, asOf)
    // What counts is the age at the last observation, not today: a post of last month that was
    // last seen on its third day is not settled.
    const isSettled = latest && history.dayOf(latest.observedAt) - publishedDay >= settledAge
    return isSettled ? exactImpressions(latest) : []
  })
  return place(value, settled, 'historical-total')
}

/**
 * Gives a list of one or none, so that `flatMap` drops posts without an exact number.
 */
function exactImpressions(observation: PulseObservation | undefined) {
  const { impressions } = observation ?? {}
  return impressions && !impressions.approximate ? [impressions.value] : []
}

function place(
  value: number,
  sample: number[],
  basis: ImpressionComparison['basis'],
): ImpressionComparison {
  const baseline = sample.length >= smallestSample ? medianValue(sample) : null
  const sampleSize = sample.length
  // Catches a median of 0 as well as a missing one, since nothing can be divided by it. The sample
  // size is still told.
  if (!baseline) return { ...unplaced('Learning your baseline'), baseline, sampleSize }
  return { band: bandReaching(ratios, value / baseline), basis, baseline, sampleSize }
}

/**
 * The number of limits reached is the index of the band, so ImpressionBands has to begin with the
 * bands from lowest to highest. Twice the usual reaches 0.5 and 1.5 but not 3, which gives index
 * 2.
 */
function bandReaching(limits: readonly number[], value: number): ImpressionBand {
  return ImpressionBands[limits.filter((limit) => value >= limit).length]!
}

function unplaced(band: ImpressionBand): ImpressionComparison {
  return { band, basis: null, baseline: null, sampleSize: 0 }
}
