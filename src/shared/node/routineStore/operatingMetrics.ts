import * as z from 'zod'
import { routineIdSchema } from '../../records/routines.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from '../../records/scalars.ts'

/** The longest time for which one sample may speak. */
export const maximumIntervalMs = 45_000

const amountSchema = z.number().min(0)

const common = {
  id: z.string().min(1).max(200),
  workspaceId: z.string().min(1).max(500),
  at: utcDateTimeSchema,
  buildVersion: z.string().min(1).max(100),
  policyVersion: countSchema,
}

/** What could run between two moments, and what the application used meanwhile. */
const availabilitySchema = z.strictObject({
  ...common,
  kind: z.literal('availability'),
  from: utcDateTimeSchema,
  runnable: z.array(routineIdSchema).max(10),
  /** The waiting runs that were held back all the same. */
  excludedScopes: z.array(hexDigestSchema).max(1000),
  cpuSeconds: amountSchema.nullable(),
  residentBytes: amountSchema.nullable(),
  processes: countSchema.nullable(),
  /** Samples that couldn't be saved before this one. */
  lostSamples: countSchema,
})

/** How long a run waited for its turn. */
const dispatchSchema = z.strictObject({
  ...common,
  kind: z.literal('dispatch'),
  routineId: routineIdSchema,
  scope: hexDigestSchema,
  queuedAt: utcDateTimeSchema,
  dueAt: utcDateTimeSchema,
})

/** How old the data of one account is. */
const freshnessSchema = z.strictObject({
  ...common,
  kind: z.literal('freshness'),
  routineId: z.enum(['calendar-refresh', 'email-triage']),
  scope: hexDigestSchema,
  observedAt: utcDateTimeSchema.nullable(),
})

export const operatingMetricSampleSchema = z
  .discriminatedUnion('kind', [availabilitySchema, dispatchSchema, freshnessSchema])
  .refine((sample) => {
    if (sample.kind !== 'availability') return true
    const length = Date.parse(sample.at) - Date.parse(sample.from)
    return length > 0 && length <= maximumIntervalMs
  }, 'Availability needs a bounded observed interval.')
  .refine((sample) => {
    if (sample.kind !== 'dispatch') return true
    const start = Date.parse(sample.at)
    return Date.parse(sample.queuedAt) <= start && Date.parse(sample.dueAt) <= start
  }, 'Dispatch cannot precede its queue or eligibility.')
export type OperatingMetricSample = z.infer<typeof operatingMetricSampleSchema>

const maximumReportMs = 90 * 24 * 3_600_000

export const reliabilityQuerySchema = z
  .object({ workspaceId: z.string().min(1), from: utcDateTimeSchema, to: utcDateTimeSchema })
  .refine(({ from, to }) => {
    const length = Date.parse(to) - Date.parse(from)
    return length >= 0 && length <= maximumReportMs
  }, 'Reliability queries cover at most ninety days.')
export type ReliabilityQuery = z.infer<typeof reliabilityQuerySchema>
