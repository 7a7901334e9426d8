/*
 * Checks the value schemas at the edges of what they accept: the grammar of metric and activity
 * names, the limits on outcome facts, the arithmetic of an award and the uniqueness of reconciled
 * outcomes. Where a rule has its own message, the test compares the full list of messages, so an
 * extra issue fails it too.
 */
import { describe, expect, test } from 'vitest'
import {
  outcomeFactsSchema,
  valueActivityIdSchema,
  valueAwardSchema,
  valueMetricIdSchema,
  valueReconciliationSchema,
} from './valueMetrics.ts'

const digest = 'a'.repeat(64)
const time = '2030-05-01T08:00:00Z'

const messages = (result: { error?: { issues: { message: string }[] } }) =>
  result.error?.issues.map(({ message }) => message) ?? []

// An activity needs a second word, which is why `x` passes only as a metric. `time--returned`
// fails both because a letter or digit must follow each separator.
test.each([
  { id: 'time-returned', metric: true, activity: true },
  { id: 'x', metric: true, activity: false },
  { id: 'briefing.daily.viewed', metric: true, activity: true },
  { id: 'time--returned', metric: false, activity: false },
  { id: 'Time-returned', metric: false, activity: false },
  { id: 'time_returned', metric: false, activity: false },
])('$id names a metric: $metric, an activity: $activity', ({ id, metric, activity }) => {
  expect(valueMetricIdSchema.safeParse(id).success).toBe(metric)
  expect(valueActivityIdSchema.safeParse(id).success).toBe(activity)
})

describe('facts of an outcome hold no content', () => {
  const content = 'Outcome facts cannot contain source content'
  // Gives `fact0` to `fact20`, one over the limit of 20. None of these names holds a content word,
  // so only the limit is reported.
  const many = Object.fromEntries(Array.from({ length: 21 }, (_, index) => [`fact${index}`, index]))

  test('takes flags, figures, dates and tokens', () => {
    const facts = { isFirst: true, 'meeting.count': 3, day: '2030-05-01', zone: 'UTC+02:00_x' }
    expect(outcomeFactsSchema.parse(facts)).toEqual(facts)
  })

  // Content words match anywhere in a name and in any case: `context` contains "text" and
  // `bodyLength` contains "body". Each such name adds its own issue.
  test.each([
    { facts: { fileName: 'x' }, expected: [content] },
    { facts: { context: 'x', bodyLength: 1 }, expected: [content, content] },
    { facts: many, expected: ['Outcome facts are limited to 20 bounded values'] },
  ])('refuses $facts', ({ facts, expected }) => {
    expect(messages(outcomeFactsSchema.safeParse(facts))).toEqual(expected)
  })

  // The last name is 62 characters long, within the limit of 80, so the pattern itself has to
  // refuse it at the underscore. Its run of 60 capitals would stall a pattern that could split
  // them in several ways.
  test.each([
    { day: 'next week' },
    { day: 'x'.repeat(121) },
    { day: 1_000_000_001 },
    { Day: 1 },
    { [`a${'A'.repeat(60)}_`]: 1 },
  ])('refuses %o', (facts) => {
    expect(outcomeFactsSchema.safeParse(facts).success).toBe(false)
  })
})

test('an award is worth exactly its quantity at its rate', () => {
  // The rate gives 3 × 2.5 = 7.5, and the comparison has no tolerance, so even 7.4999 is refused.
  const faults = (creditedValue: number) =>
    messages(
      valueAwardSchema.safeParse({
        schemaVersion: 1,
        awardId: digest,
        metricId: 'time-returned',
        activityId: 'briefing.daily.viewed',
        outcomeId: 'outcome',
        outcomeDeduplicationKey: digest,
        occurredAt: time,
        quantity: 3,
        minutesPerUnit: 2.5,
        creditedValue,
        rateCardVersion: '1',
      }),
    )
  expect(faults(7.5)).toEqual([])
  expect(faults(7.4999)).toEqual(['Award value must equal quantity times the recorded rate'])
})

test('an outcome is credited once for each activity', () => {
  // Every outcome shares one digest, so the activity alone decides whether two entries are
  // duplicates.
  const faults = (...activities: string[]) =>
    messages(
      valueReconciliationSchema.safeParse({
        scopeKey: digest,
        reconciliationKey: digest,
        metricId: 'time-returned',
        activeOutcomes: activities.map((activityId) => ({
          activityId,
          outcomeDeduplicationKey: digest,
        })),
        occurredAt: time,
      }),
    )
  expect(faults('meeting.read', 'meeting.viewed')).toEqual([])
  expect(faults('meeting.read', 'meeting.read')).toEqual(['Active outcomes must be unique'])
})
