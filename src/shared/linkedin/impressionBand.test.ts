/*
 * Checks how a post is placed among the user's other posts, and how a summary puts the followed
 * days together. Posts are described by their age on a fixed day, and each gets exactly one
 * observation, so a case controls both when a post was published and how old it was when its
 * numbers were read. Everything runs in UTC with observations at noon or in the morning, so that
 * no instant slips into a neighbouring day.
 */
import { expect, test } from 'vitest'
import {
  newContentPulseAccount,
  type PulseObservation,
  type PulsePost,
} from '../records/contentPulse.ts'
import {
  type ContentPulsePreferences,
  contentPulsePreferencesSchema,
} from '../records/contentPulsePreferences.ts'
import { impressionBand } from './impressionBand.ts'
import { dateOfDay, dayNumber } from './PostHistory.ts'
import { summarizeContentPulse } from './summarizeContentPulse.ts'

/**
 * Ages count back from this day and not from the clock, so the expected dates stay true whenever
 * the tests run.
 */
const today = '2030-03-31'
const account = { profileUrl: 'https://www.linkedin.com/in/anna/', name: 'Anna' }
const daysAgo = (days: number) => dateOfDay(dayNumber(today) - days)
const automatic = contentPulsePreferencesSchema.parse({})
/**
 * With these limits 99 reaches none and is below usual, while 500 reaches two of the three and is
 * above usual: a value equal to a limit has reached it.
 */
const custom = {
  ...automatic,
  comparison: 'custom' as const,
  thresholds: [100, 500, 2000] as never,
}

/** A post so many days old, and what it had when it was as old as `seenAt`, or today. */
function makePost(
  id: string,
  age: number,
  value: number | null,
  seenAt = age,
  approximate = false,
) {
  const post: PulsePost = {
    id,
    url: `https://www.linkedin.com/posts/${id}/`,
    topic: id,
    context: '',
    publishedDate: daysAgo(age),
    publishedAt: null,
  }
  // A value of null stands for an observation whose impressions could not be read, which differs
  // from a value of 0.
  const impressions = value === null ? null : { value, approximate, display: String(value) }
  // The observation lies `age - seenAt` days back: a post 60 days old that was seen at 40 days was
  // observed 20 days ago. Without `seenAt` it was observed today.
  const observation: PulseObservation = {
    impressions,
    comments: null,
    reactions: null,
    reposts: null,
    operationId: id,
    postId: id,
    observedAt: `${daysAgo(age - seenAt)}T12:00:00Z`,
    band: null,
    previousBand: null,
  }
  return { post, observation }
}

type Made = ReturnType<typeof makePost>

/** Five earlier posts that had 100 to 500 impressions at this age. */
const sameAge = (age: number, count = 5) =>
  Array.from({ length: count }, (_, index) =>
    makePost(`other-${index}`, age + 10 + index, (index + 1) * 100, age),
  )

// The sample of `sameAge` has the median 300, so 150 is exactly half and still typical, and 900 is
// exactly three times. With four such posts the sample is too small: at six days the post waits,
// at seven the settled totals take over. There the old post joins the four, the values 100, 200,
// 300, 300 and 400 again have the median 300, and 600 is twice that.
test.each<{ name: string; made: Made; others?: Made[]; by?: ContentPulsePreferences; is: object }>([
  { name: 'young', made: makePost('a', 1, 900), by: custom, is: { band: 'Still developing' } },
  { name: 'unread', made: makePost('a', 2, null), is: { band: 'Impressions unavailable' } },
  { name: 'at a threshold', made: makePost('a', 2, 500), by: custom, is: { band: 'Above usual' } },
  { name: 'below all', made: makePost('a', 2, 99), by: custom, is: { band: 'Below usual' } },
  {
    name: 'shortened',
    made: makePost('a', 8, 900, 8, true),
    others: sameAge(8),
    is: { band: 'Learning your baseline', sampleSize: 0 },
  },
  {
    name: 'half of the usual',
    made: makePost('a', 3, 150),
    others: sameAge(3),
    is: { band: 'Typical', basis: 'age-matched', baseline: 300, sampleSize: 5 },
  },
  {
    name: 'three times',
    made: makePost('a', 3, 900),
    others: sameAge(3),
    is: { band: 'Well above usual' },
  },
  {
    name: 'with too few to compare, at six days',
    made: makePost('a', 6, 900),
    others: sameAge(6, 4),
    is: { band: 'Still developing', sampleSize: 0 },
  },
  {
    name: 'the same at seven days, by all that are settled',
    made: makePost('a', 7, 600),
    others: [...sameAge(7, 4), makePost('old', 60, 300, 40)],
    is: { band: 'Above usual', basis: 'historical-total', baseline: 300, sampleSize: 5 },
  },
  {
    name: 'when the usual is nothing',
    made: makePost('a', 7, 600),
    others: sameAge(7).map(({ post }) => makePost(post.id, 20, 0)),
    is: { band: 'Learning your baseline', baseline: 0, sampleSize: 5 },
  },
])('a post $name', ({ made, others = [], by = automatic, is }) => {
  // The post under test is among the account's posts as well, so the sample sizes also show that
  // it is not compared with itself.
  const all = [made, ...others]
  const review = {
    ...newContentPulseAccount(account),
    posts: all.map(({ post }) => post),
    observations: all.map(({ observation }) => observation),
  }
  expect(impressionBand(review, { ...made, preferences: by }, 'UTC')).toMatchObject(is)
})

// Both ends of the followed time count, so 14 days up to March 31 begin on March 18. The post of
// 13 days ago falls on that day, and the one of 14 days ago just misses it; were it let in, the
// top would be 900.
test('a summary holds the followed days, and what a week has brought', () => {
  const inside = makePost('inside', 13, 200)
  const outside = makePost('outside', 14, 900)
  // Two counts exactly seven days apart, 100 and then 101, which make a delta of 1.
  const followers = [7, 0].map((days, index) => ({
    operationId: String(index),
    observedAt: `${daysAgo(days)}T09:00:00Z`,
    followers: { value: 100 + index, approximate: false, display: '' },
    reportedChange: null,
  }))
  const review = {
    ...newContentPulseAccount(account),
    posts: [outside.post, inside.post],
    observations: [outside.observation, inside.observation],
    followers,
  }
  const preferences = { ...automatic, trackingDays: 14 as const }
  const summary = summarizeContentPulse(review, preferences, `${today}T20:00:00Z`, 'UTC')
  expect(summary).toMatchObject({
    from: '2030-03-18',
    through: today,
    top: 200,
    median: 200,
    sampleSize: 1,
    posts: [{ post: { id: 'inside' } }],
    delta: { value: 1 },
    complete: false,
  })
})
