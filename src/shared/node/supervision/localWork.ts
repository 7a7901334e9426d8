/*
 * Decides whether a finished run proves the reversible memory changes of a work, and builds a
 * notice when the proof exists but the work still has to be reconciled. localWorkVerified first
 * matches run and work, then demands verified receipts. localIntegrityIssue builds on that answer
 * and also requires an episode and an incident that belong to the same work and workspace. When
 * any link is absent or differs, the answers are false and null.
 */
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import type { RoutineIssue } from '../../records/routineOverview.ts'
import type { StepReceipt } from '../../records/routineProgress.ts'
import { routineProblemForFailure } from '../../routines/routineProblem.ts'
import { routineOfStep } from '../../routines/stepReceipts.ts'
import type { DependencyIncident } from './dependencyIncident.ts'
import type { RecoveryEpisode } from './recoveryEpisode.ts'
import { usesRunProfile } from './workIdentity.ts'
import type { WorkRecord } from './workRecord.ts'

/** Whether a work has changed the memory in the turn with which its run has ended. */
function localWorkMatchesOccurrence(occurrence: RoutineOccurrence, work: WorkRecord) {
  const { checkpoint, expectedRevisions } = work
  // The requested profile wins over the effective one. When the run has neither, the work must
  // belong to the 'workspace' provider.
  const profile = occurrence.requestedProfile ?? occurrence.effectiveProfile
  // An absent generation or turn counts as 0 on either side, so a run that was never dispatched
  // matches a checkpoint without a turn. Comparing turns keeps the receipts of turn 2 from
  // vouching for changes that were made in turn 1.
  return (
    work.workspaceId === occurrence.workspaceId &&
    occurrence.routineIds.includes(work.routineId) &&
    checkpoint.occurrenceId === occurrence.occurrenceId &&
    (occurrence.generation ?? 0) === work.generation &&
    (occurrence.dispatch?.turn ?? 0) === (checkpoint.dispatchTurn ?? 0) &&
    ['completed', 'partial', 'failed', 'blocked'].includes(occurrence.state) &&
    work.effect === 'reversible-local' &&
    expectedRevisions.memoryJournal === '1' &&
    (profile ? usesRunProfile(work, profile) : work.providerId === 'workspace')
  )
}

/** Whether all that a run tells of such a work was verified. */
export function localWorkVerified(occurrence: RoutineOccurrence, work: WorkRecord) {
  const { stepReceipts } = occurrence
  const own = stepReceipts.filter(
    ({ stepId }) => routineOfStep(occurrence, stepId) === work.routineId,
  )
  // Upkeep steps are picked by their step id, whichever routine they belong to.
  const upkeep = stepReceipts.filter(
    ({ stepId }) => stepId === 'maintenance-checkpoint' || stepId === 'trash-retention',
  )
  // The length check is needed because every() is true for an empty list: without it, a run with
  // no receipt of this routine would count as verified. Upkeep may be empty. It matters just for
  // routines whose id starts with "memory-", and there the status and generation are compared, but
  // not the work id.
  return (
    localWorkMatchesOccurrence(occurrence, work) &&
    own.length > 0 &&
    own.every((receipt) => isSettled(receipt) && isVerified(receipt, work)) &&
    (!work.routineId.startsWith('memory-') ||
      upkeep.every(
        ({ verification }) =>
          verification?.status === 'verified' && verification.generation === work.generation,
      ))
  )
}

/** The notice of a work whose run is verified, while its changes still can't be compared. */
export function localIntegrityIssue(
  occurrence: RoutineOccurrence,
  work: WorkRecord,
  episode: RecoveryEpisode | null,
  incident: DependencyIncident | null,
): RoutineIssue | null {
  const { workspaceId, occurrenceId } = occurrence
  // A null episode or incident fails at its workspace comparison, so the plain property reads
  // after it are reached with a value. TypeScript carries this narrowing through the constant,
  // which is why the code below the early return reads both without further checks.
  const isOpen =
    work.state === 'reconcile' &&
    localWorkVerified(occurrence, work) &&
    episode?.workspaceId === workspaceId &&
    episode.state === 'reconcile' &&
    episode.workId === work.id &&
    episode.generation === work.generation &&
    incident?.workspaceId === workspaceId &&
    incident.dependencyKey === episode.dependencyKey &&
    incident.id === `${workspaceId}:${incident.dependencyKey}` &&
    incident.escalation === 'integrity' &&
    incident.state !== 'resolved' &&
    incident.state !== 'obsolete'
  if (!isOpen) return null

  const problem = routineProblemForFailure(work.routineId, 'uncertain-outcome', false)
  // An acknowledgement counts for the escalation it was given for. Since the escalation is
  // 'integrity' here, one that was given for another level leaves the notice undismissed.
  const acknowledged = incident.acknowledgedEscalation === incident.escalation
  // The id derives from the work, so building the notice again for work-1 gives
  // completion-reconciliation:work-1 each time. The last failure of the episode dates it; without
  // failures, the opening of the incident does.
  return {
    id: `completion-reconciliation:${work.id}`,
    workspaceId,
    routineId: work.routineId,
    occurrenceId,
    stepId: 'completion-reconciliation',
    code: 'operation-failed',
    summary: problem.summary,
    targetIds: [],
    retryable: false,
    recovering: false,
    firstSeenAt: incident.openedAt,
    lastSeenAt: episode.failures.at(-1)?.at ?? incident.openedAt,
    occurrenceCount: 1,
    automaticRetryAt: null,
    dismissed: acknowledged,
    problem: {
      ...problem,
      supervision: {
        incidentIds: [incident.id],
        status: 'escalated',
        userActionRequired: true,
        acknowledged,
        materialImpact: 'integrity',
      },
    },
  }
}

/**
 * A receipt with another outcome still passes if its capture succeeded. Failed targets or
 * unverified effects rule it out in both cases, and an absent count of unverified effects is taken
 * as none.
 */
function isSettled({ outcome, captureReceipt, failedTargetIds, counts }: StepReceipt) {
  return (
    (outcome === 'completed' || captureReceipt?.outcome === 'succeeded') &&
    failedTargetIds.length === 0 &&
    !counts.unverifiedEffects
  )
}

function isVerified({ verification }: StepReceipt, { id, generation }: WorkRecord) {
  return (
    verification?.status === 'verified' &&
    verification.workId === id &&
    verification.generation === generation
  )
}
