/*
 * Derives a rate card, a breakdown and a total from one table of activities when the module loads,
 * and answers the catalog and the queries with them. The weekly series is a separate list of
 * numbers, dated on each query.
 */
import type { ValueMetric, ValueRate } from '../../../src/shared/records/valueMetrics.ts'
import type { Answers } from '../AnswerTable.ts'
import { at } from './facts.ts'

const metric: ValueMetric = {
  metricId: 'time-returned',
  label: 'Time returned',
  unit: 'minutes',
  description: 'Estimated working time returned by completed outcomes.',
  supportedPresentations: ['summary', 'breakdown', 'trend'],
}
/**
 * Named by every rate and by the methodology, which must agree.
 */
const rateCardVersion = 'time-returned-2026-09-01'

/** With how often each was of use in the last weeks. */
const activities: [activityId: string, label: string, minutes: number, quantity: number][] = [
  ['briefing.daily.viewed', 'Daily briefing', 15, 22],
  ['briefing.meeting.short-viewed', 'Short meeting briefings', 12, 9],
  ['briefing.meeting.standard-viewed', 'Meeting briefings', 18, 31],
  ['memory.recall.answered', 'Memory recall', 4, 57],
  ['obligation.commitment.captured', 'Commitments captured', 8, 44],
  ['obligation.open.weekly-carried', 'Open commitments carried', 2, 26],
]
const rates: ValueRate[] = activities.map(([activityId, label, minutesPerUnit]) => ({
  metricId: metric.metricId,
  activityId,
  label,
  minutesPerUnit,
  effectiveAt: '2026-09-01T00:00:00.000Z',
  rateCardVersion,
}))

/**
 * The daily briefing is credited with 15 × 22 = 330 minutes.
 */
const breakdown = activities.map(([activityId, label, minutesPerUnit, quantity]) => ({
  activityId,
  label,
  minutesPerUnit,
  quantity,
  creditedValue: minutesPerUnit * quantity,
}))
/**
 * 330 + 108 + 558 + 228 + 352 + 52 = 1,628 minutes.
 */
const total = breakdown.reduce((sum, { creditedValue }) => sum + creditedValue, 0)
/**
 * Oldest first; the last one is this week.
 */
const weeks = [95, 180, 210, 160, 240, 195, 260, 236]

/**
 * Every period other than 'this-week' gets the total as its value.
 */
export const valueMetricAnswers: Answers = {
  'value-metrics.catalog': { metrics: [metric], rates },
  'value-metrics.query': ({ period }) => ({
    schemaVersion: 1,
    metric,
    period,
    generatedAt: new Date().toISOString(),
    trackingStartedAt: at('today-56 08:00'),
    methodology: {
      rateCardVersions: [rateCardVersion],
      rates,
      statement: 'Estimated from measured use of the previous Tavrin platform.',
    },
    status: 'ready',
    message: null,
    selectedPeriodValue: period === 'this-week' ? weeks.at(-1)! : total,
    lifetimeValue: total,
    thisWeekValue: weeks.at(-1)!,
    breakdown,
    weeklySeries: weeks.map((creditedValue, index) => {
      // Days from this week: with eight weeks, the first gets −49 and the last 0.
      const shift = (index - weeks.length + 1) * 7
      // A negative number brings its own sign, as in 'monday-49'; zero needs '+0'.
      const day = (name: string) => at(`${name}${shift < 0 ? shift : '+0'}`)
      return { weekStart: day('monday'), weekEnd: day('sunday'), creditedValue }
    }),
  }),
}
