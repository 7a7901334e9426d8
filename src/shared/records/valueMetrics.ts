import * as z from 'zod'
import {
  calendarDateSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

/** Lower-case words joined by "." or "-", such as `time-returned`. */
export const valueMetricIdSchema = trimmedText(120).regex(/^[a-z][a-z0-9]*(?:[.-][a-z0-9]+)*$/)

/** At least two such words, such as `briefing.daily.viewed`. */
export const valueActivityIdSchema = trimmedText(160, 3).regex(/^[a-z][a-z0-9]*(?:[.-][a-z0-9]+)+$/)

export const valuePresentationSchema = z.enum(['summary', 'breakdown', 'trend'])
export type ValuePresentation = z.infer<typeof valuePresentationSchema>

export const valuePeriodSchema = z.enum(['this-week', 'last-30-days', 'this-year', 'all-time'])
export type ValuePeriod = z.infer<typeof valuePeriodSchema>

const factNameSchema = trimmedText(80).regex(
  // No part may match the same capitals in two ways: a long name would then take hours to refuse.
  /^[a-z][a-z0-9]*(?:[A-Z][A-Za-z0-9]*)?(?:[.-][a-z0-9]+(?:[A-Z][A-Za-z0-9]*)?)*$/,
)
const contentWords =
  /title|subject|prompt|message|content|body|address|email|path|name|excerpt|text/i

const factValueSchema = z.union([
  z.boolean(),
  z.number().min(-1e9).max(1e9),
  // One token, so that no sentence can hide in it. Dates are tokens too.
  trimmedText(120).regex(/^[A-Za-z0-9][A-Za-z0-9_.:+-]*$/),
])

/** A few bounded facts about an outcome, never its content. */
export const outcomeFactsSchema = z
  .record(factNameSchema, factValueSchema)
  .superRefine((facts, context) => {
    const names = Object.keys(facts)
    for (const name of names) {
      if (!contentWords.test(name)) continue
      context.addIssue({
        code: 'custom',
        path: [name],
        message: 'Outcome facts cannot contain source content',
      })
    }
    if (names.length > 20) {
      context.addIssue({
        code: 'custom',
        message: 'Outcome facts are limited to 20 bounded values',
      })
    }
  })
export type OutcomeFacts = z.infer<typeof outcomeFactsSchema>

const quantitySchema = z.int().min(1).max(100_000)

/** Something useful that a feature did for the user. */
export const valueOutcomeSchema = z.strictObject({
  schemaVersion: z.literal(1),
  outcomeId: recordIdSchema,
  /** What happened. */
  kind: valueActivityIdSchema,
  sourceFeature: valueActivityIdSchema,
  occurredAt: offsetDateTimeSchema,
  /** An outcome with a key already recorded does not count again. */
  deduplicationKey: hexDigestSchema,
  quantity: quantitySchema,
  facts: outcomeFactsSchema,
})
export type ValueOutcome = z.infer<typeof valueOutcomeSchema>

const valueMetricSchema = z.strictObject({
  metricId: valueMetricIdSchema,
  label: trimmedText(120),
  unit: z.literal('minutes'),
  description: trimmedText(500),
  supportedPresentations: z.array(valuePresentationSchema).min(1).max(3),
})
export type ValueMetric = z.infer<typeof valueMetricSchema>

const minutesPerUnitSchema = z.number().positive().max(10_000)
const rateCardVersionSchema = trimmedText(80)
const activityLabelSchema = trimmedText(120)

/** The minutes that one outcome of a kind is worth. */
const valueRateSchema = z.strictObject({
  metricId: valueMetricIdSchema,
  activityId: valueActivityIdSchema,
  label: activityLabelSchema,
  minutesPerUnit: minutesPerUnitSchema,
  /** From when the rate applies. */
  effectiveAt: offsetDateTimeSchema,
  rateCardVersion: rateCardVersionSchema,
})
export type ValueRate = z.infer<typeof valueRateSchema>

/** The metrics and rates in force. */
export const valueMetricCatalogSchema = z.strictObject({
  metrics: z.array(valueMetricSchema).max(50),
  rates: z.array(valueRateSchema).max(500),
})
export type ValueMetricCatalog = z.infer<typeof valueMetricCatalogSchema>

/** The credit of one outcome under one rate. */
export const valueAwardSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    awardId: hexDigestSchema,
    metricId: valueMetricIdSchema,
    activityId: valueActivityIdSchema,
    outcomeId: recordIdSchema,
    outcomeDeduplicationKey: hexDigestSchema,
    occurredAt: offsetDateTimeSchema,
    quantity: quantitySchema,
    minutesPerUnit: minutesPerUnitSchema,
    creditedValue: z.number().min(0).max(1e9),
    rateCardVersion: rateCardVersionSchema,
  })
  .refine(
    ({ quantity, minutesPerUnit, creditedValue }) => creditedValue === quantity * minutesPerUnit,
    {
      path: ['creditedValue'],
      error: 'Award value must equal quantity times the recorded rate',
    },
  )
export type ValueAward = z.infer<typeof valueAwardSchema>

/** The outcomes that stay credited within a scope: all others in it lose their credit. */
export const valueReconciliationSchema = z.strictObject({
  scopeKey: hexDigestSchema,
  reconciliationKey: hexDigestSchema,
  metricId: valueMetricIdSchema,
  activeOutcomes: z
    .array(
      z.strictObject({
        activityId: valueActivityIdSchema,
        outcomeDeduplicationKey: hexDigestSchema,
      }),
    )
    .max(10_000)
    .refine((outcomes) => {
      const keys = outcomes.map((outcome) =>
        [outcome.activityId, outcome.outcomeDeduplicationKey].join(),
      )
      return new Set(keys).size === keys.length
    }, 'Active outcomes must be unique'),
  occurredAt: offsetDateTimeSchema,
})
export type ValueReconciliation = z.infer<typeof valueReconciliationSchema>

const amountSchema = z.number().min(0)

const valueBreakdownRowSchema = z.strictObject({
  activityId: valueActivityIdSchema,
  label: activityLabelSchema,
  quantity: z.int().min(0),
  minutesPerUnit: amountSchema,
  creditedValue: amountSchema,
})
export type ValueBreakdownRow = z.infer<typeof valueBreakdownRowSchema>

/** From Monday to Sunday. */
const valueWeekPointSchema = z.strictObject({
  weekStart: calendarDateSchema,
  weekEnd: calendarDateSchema,
  creditedValue: amountSchema,
})
export type ValueWeekPoint = z.infer<typeof valueWeekPointSchema>

const reportBasis = {
  schemaVersion: z.literal(1),
  metric: valueMetricSchema,
  period: valuePeriodSchema,
  generatedAt: offsetDateTimeSchema,
  /** When value tracking began in the workspace. */
  trackingStartedAt: offsetDateTimeSchema.nullable(),
  methodology: z.strictObject({
    rateCardVersions: z.array(rateCardVersionSchema).max(50),
    rates: z.array(valueRateSchema).max(100),
    /** How the estimate is made. */
    statement: trimmedText(500),
  }),
}

/** A metric for one period: either its figures, or why there are none. */
export const valueMetricReportSchema = z.discriminatedUnion('status', [
  z.strictObject({
    ...reportBasis,
    status: z.literal('ready'),
    message: z.null(),
    selectedPeriodValue: amountSchema,
    lifetimeValue: amountSchema,
    thisWeekValue: amountSchema,
    breakdown: z.array(valueBreakdownRowSchema).max(100),
    weeklySeries: z.array(valueWeekPointSchema).max(52),
  }),
  z.strictObject({
    ...reportBasis,
    status: z.literal('unavailable'),
    message: trimmedText(500),
    selectedPeriodValue: z.null(),
    lifetimeValue: z.null(),
    thisWeekValue: z.null(),
    breakdown: z.tuple([]),
    weeklySeries: z.tuple([]),
  }),
])
export type ValueMetricReport = z.infer<typeof valueMetricReportSchema>

/** Credited values changed. */
export const valueMetricsChangeSchema = z.strictObject({
  metricIds: z.array(valueMetricIdSchema).min(1).max(50),
  committedAt: offsetDateTimeSchema,
})
export type ValueMetricsChange = z.infer<typeof valueMetricsChangeSchema>
