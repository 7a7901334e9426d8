import * as z from 'zod'
import { demandKindSchema } from '../../records/routineProgress.ts'
import { routineIdSchema } from '../../records/routines.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from '../../records/scalars.ts'

const nonEmptyText = z.string().min(1)

/** A waiting run whose result was needed by now. */
const queuedDemandEntrySchema = z.object({
  occurrenceId: nonEmptyText,
  routineId: z.enum(['calendar-refresh', 'email-triage', 'daily-briefing']),
  generation: countSchema,
  /** The state of the run when the entry was made. */
  fingerprint: hexDigestSchema,
  identity: hexDigestSchema,
  kind: demandKindSchema,
  deadlineAt: utcDateTimeSchema,
  evidenceRevision: hexDigestSchema,
  targetIds: z.array(nonEmptyText).max(1000),
})
export type QueuedDemandEntry = z.infer<typeof queuedDemandEntrySchema>

/** Results that were needed while a dependency failed. */
const materialDemandSchema = z.strictObject({
  /** The start of the application that recorded it. */
  sessionId: nonEmptyText,
  validUntil: utcDateTimeSchema,
  queued: z.array(queuedDemandEntrySchema).max(1000).optional(),
  evidence: z
    .array(
      z.strictObject({
        workId: nonEmptyText,
        generation: countSchema,
        kind: demandKindSchema,
        deadlineAt: utcDateTimeSchema,
        evidenceRevision: hexDigestSchema,
      }),
    )
    .max(1000),
})
export type MaterialDemand = z.infer<typeof materialDemandSchema>

const timeOrNullSchema = utcDateTimeSchema.nullable()

/** The failing of something that the routines of a workspace depend on. */
export const dependencyIncidentSchema = z.object({
  /** The time before which the provider wants no further request. */
  retryNotBefore: timeOrNullSchema.default(null),
  /** `<workspaceId>:<dependencyKey>` */
  id: z.string(),
  workspaceId: z.string(),
  dependencyKey: z.string(),
  revision: countSchema,
  state: z.enum(['open', 'probing', 'recovering', 'resolved', 'obsolete']),
  settledAt: timeOrNullSchema.default(null),
  openedAt: utcDateTimeSchema,
  /** Those of the last minutes. */
  failureTimes: z.array(utcDateTimeSchema),
  probeCount: countSchema,
  /** Those of them that came early, which put off no other. */
  earlyProbes: countSchema.optional(),
  nextProbeAt: utcDateTimeSchema,
  /** When that was due before the user's deeds have brought it forward. */
  regularProbeAt: timeOrNullSchema.optional(),
  /** One probe or check of access holds the dependency until then. */
  probeLeaseUntil: timeOrNullSchema,
  authorizationChecked: z.boolean(),
  /** The access that was checked. */
  authorizationRevision: z.string().nullable().default(null),
  authorizationPassed: z.boolean().default(false),
  authorizationObservedAt: timeOrNullSchema.optional(),
  /** When some routine has read the source although another one was refused. */
  readAt: timeOrNullSchema.optional(),
  /** The routines that have read it since, and were not refused again. */
  readBy: z.array(routineIdSchema).optional(),
  /** The episode, and its revision, that checks the access. */
  authorizationLease: z.string().nullable().default(null),
  /** What the user must know or do. */
  escalation: z.enum(['none', 'authorization', 'judgment', 'integrity', 'material-service-loss']),
  acknowledgedEscalation: z.string().nullable(),
  notifiedEscalation: z.string().nullable(),
  materialDemand: materialDemandSchema.nullable().default(null),
})
export type DependencyIncident = z.infer<typeof dependencyIncidentSchema>
