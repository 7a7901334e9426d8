/*
 * Turns a request into a stored run, or finds the run that already covers it. Setup jobs are
 * recognised by an id computed from their content; other requests first by the admission id of a
 * refresh, if they have one, and then by comparison with the active runs. An automatic run that is
 * still waiting can become the user's on the way. Whatever comes out is stored before the queue is
 * asked for a pass.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import { isFreshnessRoutine } from '../../shared/records/routineProgress.ts'
import { isMemoryReview } from '../../shared/records/routines.ts'
import { routineTitle } from '../../shared/routines/BuiltInRoutines.ts'
import { newDispatch } from '../../shared/routines/dispatchTurns.ts'
import { isAutomaticOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { canMergeOccurrence } from '../schedule/canMergeOccurrence.ts'
import {
  sameMaintenanceRefresh,
  sameSetupScope,
  setupJobIdentity,
} from '../schedule/sameAdmission.ts'
import { newRun } from './newRun.ts'
import type { Scheduling } from './Scheduling.ts'

/** Queues the run that somebody asks for, or answers the one that does the same already. */
export async function admitRequest(scheduling: Scheduling, request: RoutineRequest) {
  // Comes first, so that nothing is read or written while the storage gate refuses.
  await scheduling.storage.require()
  const run = request.setup
    ? await admitSetupJob(scheduling, request)
    : await admitRun(scheduling, request)
  // Those that check recommendations come from the pass that will also start them.
  if (!request.maintenanceRefresh?.automatic) scheduling.queue.requestPass()
  return run
}

async function admitRun(scheduling: Scheduling, request: RoutineRequest) {
  const { store, workspaceId } = scheduling
  const { maintenanceRefresh: refresh } = request
  // Without setup, only manual requests and automatic refreshes get through.
  if (request.origin !== 'manual' && !refresh?.automatic) {
    const message = 'Only setup work may use the typed background enqueue operation.'
    throw new ProductError('validation-failed', message)
  }
  const run = await requestedRun(scheduling, request)
  // Looked up before merging: a repeated admission id must lead back to its own run, not to
  // another that happens to be similar. The same id with other content is a conflict.
  const sameId = refresh?.admissionId ? await store.occurrence(refresh.admissionId) : null
  if (sameId) {
    if (sameMaintenanceRefresh(sameId, run)) return sameId
    const message = 'This recommendation refresh already has different admitted evidence.'
    throw new ProductError('conflict', message)
  }
  const active = await store.activeOccurrences(workspaceId)
  const existing = active.find((other) => canMergeOccurrence(other, run))
  const admitted = existing ? promote(scheduling, existing, run) : run
  // Compares by identity: promote answers the very same object when it has nothing to change, and
  // then nothing is written.
  if (admitted !== existing) await store.recordOccurrence(admitted)
  return admitted
}

async function requestedRun(scheduling: Scheduling, request: RoutineRequest) {
  const { clock, settings } = scheduling
  const { routineId, targetIds, rebuild, maintenanceRefresh } = request
  // A refresh has to name its targets; an empty list is refused like a routine that isn't a memory
  // review.
  if (maintenanceRefresh && !(isMemoryReview(routineId) && targetIds.length)) {
    const message = 'Recommendation refresh requires a targeted memory review.'
    throw new ProductError('validation-failed', message)
  }
  const kind = maintenanceRefresh?.automatic
    ? ({
        trigger: 'catch-up',
        origin: 'normal',
        message: 'Updating recommendations automatically. No changes will be applied.',
      } as const)
    : ({ trigger: 'manual', origin: 'manual' } as const)
  const run = await newRun(scheduling, await settings.ensureFor(routineId), {
    scheduledFor: clock.now().toISOString(),
    suffix: `manual-${crypto.randomUUID()}`,
    targetIds,
    rebuild,
    ...(maintenanceRefresh && { maintenanceRefresh }),
    ...kind,
  })
  // The admission id becomes the id of the run, which is how the lookup in admitRun finds it when
  // the request comes again.
  return { ...run, occurrenceId: maintenanceRefresh?.admissionId ?? run.occurrenceId }
}

/** A waiting run that nobody had asked for becomes the user's, and goes first. */
function promote(
  { clock }: Scheduling,
  run: RoutineOccurrence,
  asked: RoutineOccurrence,
): RoutineOccurrence {
  // A running one stays as it is, and so does one that isn't automatic. The request then simply
  // shares it.
  const isWaiting = run.state !== 'running' && isAutomaticOccurrence(run)
  // An automatic refresh arrives with the trigger 'catch-up', so it can join a waiting run but
  // never promotes it.
  if (asked.trigger !== 'manual' || !isWaiting) return run
  const now = clock.now()
  // Taken out, since the run no longer counts as admitted automatically.
  const { admittedAutomaticRevision: _, maintenanceRefresh, ...kept } = run
  return {
    ...kept,
    ...(maintenanceRefresh && { maintenanceRefresh: { ...maintenanceRefresh, automatic: false } }),
    trigger: 'manual',
    origin: 'manual',
    dispatch: { ...(run.dispatch ?? newDispatch(now)), queuedAt: now.toISOString() },
    scheduledFor: now.toISOString(),
    message: promotionMessage(run),
  }
}

function promotionMessage({ routineIds, maintenanceRefresh }: RoutineOccurrence) {
  const routineId = routineIds[0]!
  // The order matters: a refresh is named as such before its routine is looked at.
  if (maintenanceRefresh) return 'Recommendation refresh requested.'
  if (routineId === 'memory-tidy-daily') return 'Memory Health resolution requested.'
  return isFreshnessRoutine(routineId)
    ? 'Email or calendar refresh requested.'
    : `${routineTitle(routineId)} requested.`
}

async function admitSetupJob(scheduling: Scheduling, request: RoutineRequest) {
  const { store, workspaceId, clock, settings } = scheduling
  const { routineId, setup, historyRange, targetIds, rebuild } = request
  // The same job gives the same hash and so the same id, which makes asking twice harmless: the
  // second request gets the stored run.
  const occurrenceId = `setup-job-${sha256Hex(setupJobIdentity(workspaceId, request))}`
  const existing = await store.occurrence(occurrenceId)
  if (existing) {
    // The scope is compared as well, so an id that is taken can't hand out a run for different
    // work.
    if (sameSetupScope(existing, workspaceId, request)) return existing
    throw new ProductError('conflict', 'This setup job already has a different admitted scope.')
  }
  const run = await newRun(scheduling, await settings.ensureFor(routineId), {
    scheduledFor: request.scheduledFor ?? clock.now().toISOString(),
    trigger: 'setup',
    origin: 'setup',
    occurrenceId,
    setup,
    historyRange,
    targetIds,
    ...(rebuild && { rebuild }),
  })
  await store.recordOccurrence(run)
  return run
}
