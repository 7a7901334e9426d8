import * as z from 'zod'
import { recoveryStrategySchema } from '../../records/routineOccurrence.ts'
import { routineIdSchema } from '../../records/routines.ts'
import { countSchema, utcDateTimeSchema } from '../../records/scalars.ts'

const amountSchema = z.number().min(0)
const shareSchema = z.number().min(0).max(1).nullable()

/** How well the routines ran unattended: when they could run, how long they waited, what came of it. */
export const operatingReportSchema = z.object({
  availability: z.array(
    z.object({
      routineId: routineIdSchema,
      observedMs: amountSchema,
      runnableMs: amountSchema,
      unknownMs: amountSchema,
    }),
  ),
  queue: z.object({
    dispatches: countSchema,
    runnableWaitMs: amountSchema,
    notRunnableWaitMs: amountSchema,
    unknownWaitMs: amountSchema,
    maxObservedRunnableWaitMs: amountSchema,
  }),
  resources: z.object({
    scope: z.literal('application'),
    intervals: countSchema,
    cpuMeasuredIntervals: countSchema,
    cpuSeconds: amountSchema.nullable(),
    peakResidentBytes: amountSchema.nullable(),
    peakProcesses: countSchema.nullable(),
  }),
  freshness: z.array(
    z.object({
      routineId: z.enum(['calendar-refresh', 'email-triage']),
      accountsObserved: countSchema,
      withinSoftTarget: countSchema,
      softStale: countSchema,
      materialStale: countSchema,
      unknown: countSchema,
      maximumAgeMs: amountSchema.nullable(),
    }),
  ),
  delivery: z.object({
    admittedUnits: countSchema,
    verifiedComplete: countSchema,
    pending: countSchema,
    cancelledOrSuperseded: countSchema,
    /** Works whose recovery took over. */
    delegatedParents: countSchema,
    unattributed: countSchema,
    coverage: shareSchema,
    deadlineUnits: countSchema,
    deliveredByDeadline: countSchema,
  }),
  cohorts: z.array(
    z.object({ buildVersion: z.string(), policyVersion: countSchema, samples: countSchema }),
  ),
  unverifiableSamples: countSchema,
})
export type OperatingReport = z.infer<typeof operatingReportSchema>

/** How many recoveries ended well without the user. */
export const reliabilityReportSchema = z.object({
  operating: operatingReportSchema,
  from: utcDateTimeSchema,
  to: utcDateTimeSchema,
  observedEpisodes: countSchema,
  eligibleResolved: countSchema,
  interventionFreeResolved: countSchema,
  manuallyResolved: countSchema,
  eligiblePending: countSchema,
  pendingWithIntervention: countSchema,
  authorizationExcluded: countSchema,
  cancelledOrSuperseded: countSchema,
  delegatedLocalAllowances: countSchema,
  unmeasured: countSchema,
  unverifiable: countSchema,
  interventionFreeRate: shareSchema,
  targetMet: z.boolean().nullable(),
  cohorts: z.array(
    z.object({
      routineId: routineIdSchema,
      buildVersion: z.string(),
      policyVersion: countSchema,
      episodes: countSchema,
      resolved: countSchema,
      interventionFree: countSchema,
      pending: countSchema,
    }),
  ),
  strategies: z.array(
    z.object({
      strategy: recoveryStrategySchema,
      claims: countSchema,
      verifiedCompletionsFollowing: countSchema,
    }),
  ),
})
export type ReliabilityReport = z.infer<typeof reliabilityReportSchema>
