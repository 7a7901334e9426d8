/*
 * Builds the first recovery record of one generation of a work, with all counters at zero and due
 * at once. Nothing is stored here: callers use the result when they find no stored episode and
 * commit it themselves. The schema parse makes a malformed record throw before it can reach a
 * commit.
 */
import {
  episodeMeasurement,
  type RecoveryEpisode,
  recoveryEpisodeSchema,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import {
  aiPlanReservationsSchema,
  type WorkRecord,
} from '../../shared/node/supervision/workRecord.ts'

/** What a work depends on when nothing outside has failed. */
export function ownDependency({ id }: Pick<WorkRecord, 'id'>) {
  // Names the work itself, so works without an outside failure never share a dependency: `w1`
  // gives `admitted:w1`.
  return `admitted:${id}`
}

/** The recovery of a work as it opens. */
export function newEpisode(work: WorkRecord, now: Date): RecoveryEpisode {
  // The generation is part of the id, so generation 2 of `w1` opens `w1:2` and does not inherit
  // counts from `w1:1`.
  const { id, workspaceId, generation, expectedRevisions, checkpoint } = work
  return recoveryEpisodeSchema.parse({
    id: `${id}:${generation}`,
    workId: id,
    workspaceId,
    generation,
    dependencyKey: ownDependency(work),
    revision: 0,
    policyVersion: 1,
    evidenceRevision: expectedRevisions.checkpoint ?? 'admitted',
    implementationRevision: 'supervised-dispatch-1',
    attempts: 0,
    localAttempts: 0,
    aiPlans: 0,
    aiPlanReservations: aiPlanReservationsSchema.parse(checkpoint.inheritedAIPlans ?? {}),
    strategy: 'resume',
    measurement: episodeMeasurement(work, now),
    failures: [],
    verifiedProgress: 0,
    nextEligibleAt: now.toISOString(),
    state: 'recovering',
    completedAt: null,
  })
}
