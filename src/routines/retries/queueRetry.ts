/*
 * Turns a recovery plan into at most one new run, after looking at which active retries of the
 * same step and access already have its targets. A plan that is wholly covered adds no run and at
 * most pulls an existing retry to an earlier time. Otherwise the uncovered targets go into a run
 * built from the failed source, which passes through recovery's admission before it is returned.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { RetrySchedule } from '../../shared/routines/automaticRetries.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import { narrowIssueTargets } from '../../shared/routines/narrowIssueTargets.ts'
import { pendingTargetFailureReceipts } from '../../shared/routines/pendingTargetFailureReceipts.ts'
import { limitsOf } from '../../shared/routines/showRun.ts'
import { receiptsWithProblems } from '../../shared/routines/stepReceipts.ts'
import type { SupervisedRetryPlan } from '../RoutineRecovery.ts'
import { newRun } from '../scheduler/newRun.ts'
import type { Scheduling } from '../scheduler/Scheduling.ts'

/** The same plan made again has the same retry. */
export function retryId({ identity }: SupervisedRetryPlan) {
  // The identity alone decides: plans that differ in targets or time but share the identity
  // "first" both give supervised-retry-first.
  return `supervised-retry-${identity}`
}

/** Queues a planned retry, or what no other retry covers of it. Answers the one that does the work. */
export async function queueRetry(
  scheduling: Scheduling,
  issue: RoutineIssue,
  plan: SupervisedRetryPlan,
): Promise<RoutineOccurrence> {
  const { store, settings, recovery } = scheduling
  const source = await store.occurrence(plan.sourceOccurrenceId)
  if (!source) throw new ProductError('not-found', 'Routine occurrence not found')
  assertNotStopped(source)

  const existing = await findRetries(scheduling, issue, source)
  // A plan without targets is about the step as a whole, so any active retry of that step covers
  // it. With targets, one in common is enough to count.
  const covering = plan.targetIds.length
    ? existing.filter(({ retry }) => retry!.targetIds.some((id) => plan.targetIds.includes(id)))
    : existing
  // If a waiting retry has a and b and the plan asks for b and c, b is covered and a new run gets
  // c alone, so no target is queued twice.
  const covered = new Set(covering.flatMap(({ retry }) => retry!.targetIds))
  const targetIds = plan.targetIds.filter((id) => !covered.has(id))
  // An empty plan has nothing left over from the start, hence the check for a covering retry:
  // without one, a run must still be queued.
  if (covering[0] && targetIds.length === 0) return bringForward(scheduling, covering[0], plan)

  const preference = await settings.ensureFor(issue.routineId)
  const narrowed = plan.targetIds.length ? narrowIssueTargets(issue, plan.targetIds) : issue
  // Counts from the issue narrowed to the plan's targets. No earlier attempt gives 1, and the cap
  // keeps the number within the schedule's length however often it fails.
  const attempt = Math.min((narrowed.automaticRetryAttempts ?? 0) + 1, RetrySchedule.length)
  const { workIds, strategy, scheduledFor } = plan
  const occurrenceId = retryId(plan)
  const retry = await newRun(scheduling, preference, {
    scheduledFor,
    trigger: 'scheduled',
    origin: 'retry',
    occurrenceId,
    requestedProfile: source.requestedProfile,
    setup: source.setup,
    historyRange: source.historyRange,
    // Nobody knows what of a run has failed that could not even begin: all that it was about.
    targetIds: targetIds.length ? targetIds : limitsOf(source),
    retry: {
      sourceOccurrenceId: source.occurrenceId,
      stepId: issue.stepId,
      targetIds,
      ...(targetIds.length === 0 && { discovery: true }),
      automatic: true,
      attempt,
      supervision: { workIds, strategy },
    },
    message: 'Retrying automatically.',
    ...evidenceOf(source),
    ...reviewPlaceOf(source, issue, occurrenceId),
  })
  await recovery.admitRetry(retry)
  return retry
}

/** What a retry waits for may be back before the time that it was planned for. */
async function bringForward(
  { store }: Scheduling,
  run: RoutineOccurrence,
  { workIds, scheduledFor }: SupervisedRetryPlan,
) {
  const isOfPlan = run.retry?.supervision?.workIds.some((id) => workIds.includes(id))
  // The time moves in one direction. A retry due at 12:05 goes to 12:03 for a plan at 12:03, but a
  // plan at 12:10 leaves it alone and writes nothing. A retry that shares no work id with the plan
  // keeps its own time too.
  if (!isOfPlan || Date.parse(run.scheduledFor) <= Date.parse(scheduledFor)) return run
  const earlier = { ...run, scheduledFor }
  await store.recordOccurrence(earlier)
  return earlier
}

export function assertNotStopped({ state }: RoutineOccurrence) {
  if (state !== 'cancelled' && state !== 'skipped') return
  throw new ProductError('cancelled', 'This routine work has stopped.')
}

/** The waiting and running retries of the same step with the same access. */
async function findRetries(
  { store, workspaceId }: Scheduling,
  { routineId, stepId }: RoutineIssue,
  source: RoutineOccurrence,
) {
  const scope = accessScopeKey(source)
  const active = await store.activeOccurrences(workspaceId)
  // A run that is no retry has no step id to compare and drops out here, which is why queueRetry
  // may read retry! on the results.
  return active.filter(
    (run) =>
      run.routineIds.includes(routineId) &&
      run.retry?.stepId === stepId &&
      accessScopeKey(run) === scope,
  )
}

function evidenceOf({ sourceRevision, sourceControls, maintenanceRefresh }: RoutineOccurrence) {
  return {
    ...(sourceRevision && { sourceRevision }),
    ...(sourceControls && { sourceControls }),
    ...(maintenanceRefresh && { maintenanceRefresh }),
  }
}

/** Where a memory review goes on. It begins anew when the documents that it has read have changed. */
function reviewPlaceOf(
  source: RoutineOccurrence,
  { routineId, stepId }: RoutineIssue,
  occurrenceId: string,
): Pick<RoutineOccurrence, 'reviewCheckpoints'> {
  const { reviewCheckpoints, maintenanceRefresh } = source
  const receipts = [...receiptsWithProblems(source), ...pendingTargetFailureReceipts(source)]
  const failed = receipts.find((receipt) => receipt.stepId === stepId)
  if (failed?.issueCode === 'review-sources-changed') {
    // The stored cursor is carried over, or 0 if there is none. What changes is the refreshId,
    // which becomes the new retry's own id.
    const place = reviewCheckpoints?.[routineId] ?? { nextCursor: 0, hasMovedCursor: true }
    const { nextCursor, hasMovedCursor } = place
    const checkpoint = { occurrenceId, nextCursor, hasMovedCursor, refreshId: occurrenceId }
    return { reviewCheckpoints: { [routineId]: checkpoint } }
  }
  return reviewCheckpoints && !maintenanceRefresh ? { reviewCheckpoints } : {}
}
