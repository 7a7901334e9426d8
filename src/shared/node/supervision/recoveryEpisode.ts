import * as z from 'zod'
import { type RecoveryStrategy, recoveryStrategySchema } from '../../records/routineOccurrence.ts'
import { countSchema, utcDateTimeSchema } from '../../records/scalars.ts'
import { stageOriginSchema } from './workIdentity.ts'
import { aiPlanReservationsSchema, type WorkRecord } from './workRecord.ts'

const boundedText = z.string().min(1).max(500)

/** What the reliability report counts of an episode. */
const episodeMeasurementSchema = z.object({
  /** The work and its generation when the episode opened. */
  identity: boundedText,
  openedAt: utcDateTimeSchema,
  buildVersion: z.string().min(1).max(100),
  /** The identity of the episode that this one continues. */
  parentEpisodeId: boundedText.nullable(),
  /** The work was admitted for a retry, which belongs to another work's attempts. */
  unattributedAttempt: z.boolean(),
  authorizationBlocked: z.boolean(),
  manualIntervention: z.boolean(),
  /** Retries by strategy. */
  strategyClaims: z.record(recoveryStrategySchema, countSchema),
})
export type EpisodeMeasurement = z.infer<typeof episodeMeasurementSchema>

/** The recovery of one generation of a work. */
export const recoveryEpisodeSchema = z
  .object({
    /** `<workId>:<generation>` */
    id: z.string(),
    workspaceId: z.string(),
    workId: z.string(),
    /** What the episode waits for; `admitted:<workId>` when that is nothing outside. */
    dependencyKey: z.string(),
    generation: countSchema,
    revision: countSchema,
    policyVersion: z.literal(1),
    evidenceRevision: z.string(),
    /** What recorded the failure. */
    implementationRevision: z.string(),
    attempts: countSchema,
    /** Retries within a turn, those of parent works included. */
    localAttempts: countSchema,
    /** Reservations of the AI plan that was reserved last. */
    aiPlans: z.int().min(0).max(2),
    aiPlanReservations: aiPlanReservationsSchema.default({}),
    /** Attempts count against the limit from here on. */
    retryWindow: z
      .object({
        dependencyKey: z.string().min(1),
        probeCount: countSchema,
        baseAttempts: countSchema,
      })
      .nullable()
      .default(null),
    strategy: recoveryStrategySchema,
    measurement: episodeMeasurementSchema.nullable().default(null),
    /** The oldest first. */
    failures: z.array(z.object({ at: utcDateTimeSchema, shape: z.string(), strategy: z.string() })),
    /** Checkpoints accepted since the episode opened. */
    verifiedProgress: countSchema,
    nextEligibleAt: utcDateTimeSchema,
    state: z.enum([
      'recovering',
      'cooldown',
      'authorization',
      'reconcile',
      'resolved',
      'cancelled',
    ]),
    completedAt: utcDateTimeSchema.nullable(),
  })
  .refine(
    ({ retryWindow, attempts, localAttempts }) =>
      !retryWindow || retryWindow.baseAttempts <= attempts + localAttempts,
    'Recovery allowance exceeds its recorded attempts.',
  )
export type RecoveryEpisode = z.infer<typeof recoveryEpisodeSchema>

/** The measurement with which an episode of a work opens. */
export function episodeMeasurement(work: WorkRecord, openedAt: Date): EpisodeMeasurement {
  const { id, generation, checkpoint, expectedRevisions } = work
  return episodeMeasurementSchema.parse({
    identity: `${id}:${generation}`,
    openedAt: openedAt.toISOString(),
    buildVersion: expectedRevisions.build ?? 'unrecorded',
    parentEpisodeId: parentEpisodeId(work),
    unattributedAttempt: checkpoint.reliabilityAttempt === true,
    authorizationBlocked: false,
    manualIntervention: checkpoint.manualIntervention === true,
    strategyClaims: Object.fromEntries(
      recoveryStrategySchema.options.map((strategy): [RecoveryStrategy, number] => [strategy, 0]),
    ),
  })
}

function parentEpisodeId({ checkpoint }: WorkRecord) {
  const { recoveryTarget, reliabilityOrigin, stageOrigin, reliabilityParentIdentity } = checkpoint
  if (recoveryTarget === undefined) return null
  const origin = stageOriginSchema.safeParse(reliabilityOrigin ?? stageOrigin).data
  if (!origin) return null
  return typeof reliabilityParentIdentity === 'string'
    ? reliabilityParentIdentity
    : `${origin.workId}:${origin.generation}`
}

/** Whether the user stepped in for a failure, for one target of it or for all. */
export function hasManualIntervention(
  { checkpoint }: WorkRecord,
  episode: RecoveryEpisode | null,
  targetId: string | null,
  firstSeenAt: string,
) {
  const { manualIntervention, manualInterventionAll, manualChoiceTargets } = checkpoint
  const choices = z.record(z.string(), z.unknown()).safeParse(manualChoiceTargets).data
  if (choices) {
    return (
      manualInterventionAll === true || (targetId !== null && choices[targetId] === firstSeenAt)
    )
  }
  return manualIntervention === true || episode?.measurement?.manualIntervention === true
}
