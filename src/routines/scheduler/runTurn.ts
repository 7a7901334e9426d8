/*
 * Carries one begun turn from its first event to the moment when the next run may start. The work
 * runs under the fence and its end is reported; then the turn leaves the shared map and gives back
 * its lease. After that one queue request records an unfinished run as queued again and prunes old
 * records, and a new pass is asked for. Failures of the work, of this bookkeeping and of the setup
 * become diagnostics instead of reaching the caller.
 */
import { isDeepStrictEqual } from 'node:util'
import type { CapacityLease } from '../../runtime/registry/AiCapacityArbiter.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { requeueDispatch } from '../../shared/routines/dispatchTurns.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { runFenced } from './runFenced.ts'
import type { Scheduling } from './Scheduling.ts'
import { shouldYield } from './shouldYield.ts'
import type { Turn } from './Turn.ts'

const dayMs = 24 * 3_600_000
const keptDays = 90

/** Never fails: whatever comes of a turn, the next run can begin. */
export async function runTurn(scheduling: Scheduling, turn: Turn, lease: CapacityLease) {
  const { turns, queue } = scheduling
  const { occurrenceId } = turn.occurrence
  const run = await diagnostics.withRun(occurrenceId, () => perform(scheduling, turn))
  // Must come before the new pass, since waitingRuns leaves out every run that still has a turn in
  // this map.
  turns.delete(occurrenceId)
  lease.release()
  // A null run has either failed with an exception or come to nothing under the fence, so there is
  // nothing to queue. A turn with a stop reason isn't queued from here either.
  const hasYielded = run !== null && !turn.stopReason && isActiveOccurrence(run)
  // It would only keep the computer busy if it began again at once.
  if (hasYielded && isUnchanged(turn.occurrence, run)) scheduling.resting.add(occurrenceId)
  await queue
    .request(async () => {
      if (hasYielded) await requeue(scheduling, occurrenceId)
      await prune(scheduling)
    })
    .catch(tellFailure)
  // Stands after the catch, so a pass follows even when the bookkeeping has failed.
  queue.requestPass()
  // Outside the queue, since the setup then asks for more.
  if (run?.setup) await scheduling.setup?.settleBatch(run).catch(tellFailure)
}

async function perform(scheduling: Scheduling, turn: Turn) {
  const { execution, clock } = scheduling
  const { occurrence } = turn
  const startedMs = clock.monotonic()
  diagnostics.emit('routine.run', { outcome: 'started', routineId: occurrence.routineIds[0] })
  // A local-only continuation gets no admitted profile, just as it starts without asking for AI
  // capacity. The spread of null below then leaves the field out altogether.
  const profile = isLocalOnlyContinuation(occurrence) ? null : occurrence.requestedProfile
  const work = () =>
    execution.run({
      occurrence,
      signal: turn.signal,
      yieldRequested: () => shouldYield(scheduling, occurrence),
      isCurrent: () => turn.isCurrent,
      ...(profile && { admittedProfile: profile }),
    })
  try {
    const run = await runFenced(turn, work, scheduling)
    if (run) tellEnd(turn, run, clock.monotonic() - startedMs)
    return run
  } catch (failure) {
    tellFailure(failure)
    return null
  }
}

async function requeue({ store, clock, faults }: Scheduling, occurrenceId: string) {
  await faults.apart(`run:${occurrenceId}`, async () => {
    const run = await store.occurrence(occurrenceId)
    // The run is read again inside the queue, because it may have ended since the turn did; an
    // ended run must not become queued again.
    if (run && isActiveOccurrence(run)) {
      await store.recordOccurrence(requeueDispatch(run, clock.now()))
    }
  })
}

/** Once a day is enough, for it can take seconds. */
async function prune(scheduling: Scheduling) {
  const { clock, store, faults, prunedAtMs } = scheduling
  if (prunedAtMs !== null && clock.monotonic() - prunedAtMs < dayMs) return
  // Noted before the work, so a prune that fails also waits a day for its next try. The monotonic
  // clock keeps a changed system time from shifting that day.
  scheduling.prunedAtMs = clock.monotonic()
  // On 1 May 2030 the boundary is the same time of day on 31 January, 90 days of 24 hours earlier.
  const boundary = new Date(clock.now().getTime() - keptDays * dayMs)
  await faults.apart('prune', () => store.prune(boundary.toISOString()))
}

/** Whether a turn has left its run as it was, so that the next would do the same. */
function isUnchanged(before: RoutineOccurrence, after: RoutineOccurrence) {
  return isDeepStrictEqual(progressOf(before), progressOf(after))
}

function progressOf({
  continuation,
  reviewCheckpoints,
  stepReceipts,
  dispatch,
}: RoutineOccurrence) {
  const { localContinuation } = dispatch ?? {}
  // The number of the turn grows also when nothing was done.
  const reached = continuation && { ...continuation, batch: 0 }
  return { reached, reviewCheckpoints, stepReceipts, localContinuation }
}

function tellEnd({ stopReason }: Turn, run: RoutineOccurrence, durationMs: number) {
  // The stop reason decides between these two alone; a run that ended as failed is told as failed
  // even if its turn was stopped.
  const event = stopReason ? 'routine.interrupted' : 'routine.run'
  diagnostics.emit(run.state === 'failed' ? 'routine.failed' : event, {
    outcome: outcomeOf(run),
    routineId: run.routineIds[0],
    durationMs,
  })
}

function outcomeOf(run: RoutineOccurrence) {
  const { state } = run
  if (isActiveOccurrence(run)) return 'queued'
  return state === 'completed' || state === 'cancelled' || state === 'failed' ? state : 'partial'
}

function tellFailure(failure: unknown) {
  diagnostics.capture('routine.failed', failure)
}
