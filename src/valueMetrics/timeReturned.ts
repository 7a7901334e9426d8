/*
 * Builds the catalog of a single metric from a table of kinds, labels and minutes. Each activityId
 * must equal the kind of an outcome, since that is how awards find their rate.
 */
import {
  type ValueMetricCatalog,
  type ValueRate,
  valueMetricCatalogSchema,
} from '../shared/records/valueMetrics.ts'

/**
 * Part of each award's hashed id and of its stored row, so another value would part new awards
 * from old ones.
 */
export const timeReturnedId = 'time-returned'

/** The minutes that each outcome is worth; an outcome counts by the rate of its own time. */
const rateCard = [
  ['briefing.daily.viewed', 'Daily briefing', 15],
  ['briefing.meeting.short-viewed', 'Short meeting briefings', 12],
  ['briefing.meeting.standard-viewed', 'Meeting briefings', 18],
  ['memory.recall.answered', 'Memory recall', 4],
  ['obligation.commitment.captured', 'Commitments captured', 8],
  ['obligation.open.weekly-carried', 'Open commitments carried', 2],
] as const

/**
 * Parsed as the module loads, so a catalog that breaks the schema fails at import.
 */
export const timeReturned: ValueMetricCatalog = valueMetricCatalogSchema.parse({
  metrics: [
    {
      metricId: timeReturnedId,
      label: 'Time returned',
      unit: 'minutes',
      description: 'Estimated working time returned by completed outcomes.',
      supportedPresentations: ['summary', 'breakdown', 'trend'],
    },
  ],
  rates: rateCard.map(
    ([activityId, label, minutesPerUnit]): ValueRate => ({
      metricId: timeReturnedId,
      activityId,
      label,
      minutesPerUnit,
      effectiveAt: '2026-09-01T00:00:00.000Z',
      rateCardVersion: 'time-returned-2026-09-01',
    }),
  ),
})
