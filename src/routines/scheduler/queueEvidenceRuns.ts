/*
 * Queues a catch-up run for a routine when pendingEvidence names a revision for it. mayRun first
 * rules out routines that are disabled, paused, active or not ready. admit then hashes the
 * revision into the id, so an occurrence found under that id means this news has had its run. Task
 * capture is recorded directly; the other routines first give way to a failed run that recovery
 * still has in hand.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { sameRunProfile } from '../../shared/records/runProfiles.ts'
import { newRun } from './newRun.ts'
import type { EvidenceRoutineId } from './SchedulerNeeds.ts'
import type { Scheduling } from './Scheduling.ts'
import { isPaused } from './waits.ts'

/**
 * The keys decide which routines take part, and the values go into stored ids. Changing a value
 * would make news that has had its run look new.
 */
const names: Record<EvidenceRoutineId, string> = {
  'memory-tidy-daily': 'memory',
  'task-capture': 'task-capture',
  'working-picture': 'priorities',
}

/** Queues the routines that also run when something new has come in, once for each news. */
export async function queueEvidenceRuns(scheduling: Scheduling) {
  const { faults, pendingEvidence } = scheduling
  if (!pendingEvidence || scheduling.setup?.isPreparing()) return
  for (const preference of await scheduling.settings.ensure()) {
    const { routineId } = preference
    if (!isEvidenceRoutine(routineId)) continue
    await faults.apart(
      `evidence:${routineId}`,
      async () => {
        if (!(await mayRun(scheduling, preference))) return
        const revision = await pendingEvidence(routineId)
        if (revision) await admit(scheduling, routineId, preference, revision)
      },
      routineId === 'memory-tidy-daily' ? 'maintenance.failed' : 'routine.failed',
    )
  }
}

async function mayRun(scheduling: Scheduling, preference: RoutinePreference) {
  const { routineId, enabled, runProfile } = preference
  const { workspaceId, store, execution, policy, isReady } = scheduling
  if (!enabled || !execution.handles(routineId)) return false
  const current = await policy()
  // Observe mode holds back memory tidying only; the other routines ignore it.
  const isObserved =
    routineId === 'memory-tidy-daily' && current.memoryMaintenance.mode === 'observe'
  if (isObserved || isPaused({ routineIds: [routineId] }, current)) return false
  const active = await store.activeOccurrences(workspaceId)
  // One active run holds back the next. Nothing is recorded here, so a later pass simply asks
  // again.
  const isActive = active.some((run) => run.routineIds.includes(routineId))
  return !isActive && isReady(routineId, runProfile)
}

async function admit(
  scheduling: Scheduling,
  routineId: EvidenceRoutineId,
  preference: RoutinePreference,
  revision: string,
) {
  const { workspaceId, clock, store, issues } = scheduling
  const scheduledFor = clock.now().toISOString()
  const run = await newRun(scheduling, preference, { scheduledFor, trigger: 'catch-up' })
  // For task capture the revision alone names the news, so another AI profile doesn't run it
  // again. For the others the profile is part of the name: the same revision with a different
  // requestedProfile gives a different id and can run once more.
  const identity =
    routineId === 'task-capture'
      ? revision
      : JSON.stringify([workspaceId, routineId, revision, run.requestedProfile])
  const occurrenceId = `routine-${names[routineId]}-evidence-${sha256Hex(identity)}`
  if (await store.occurrence(occurrenceId)) return
  if (routineId === 'task-capture') {
    await store.recordOccurrence({ ...run, occurrenceId })
    return
  }
  // The id can't find these failed runs when their revision was another one, hence the search
  // through the open issues.
  for (const issue of await issues.listForRecovery(workspaceId, [routineId])) {
    if (isSameEvidence(run, await store.occurrence(issue.occurrenceId))) return
  }
  await store.admitEvidence({
    ...run,
    occurrenceId,
    sourceRevision: revision,
    sourceControls: { runProfile: preference.runProfile },
  })
}

/** A failed run for news is recovery's to make good. */
function isSameEvidence(run: RoutineOccurrence, failed: RoutineOccurrence | null) {
  // The revisions themselves aren't compared: a failed evidence run with the same profile holds
  // back newer news too, for as long as its issue is listed. An occurrence that isn't found holds
  // back nothing.
  return (
    failed?.sourceRevision !== undefined &&
    sameRunProfile(failed.requestedProfile, run.requestedProfile)
  )
}

function isEvidenceRoutine(routineId: string): routineId is EvidenceRoutineId {
  // Looks at own keys only, so an inherited name such as toString doesn't pass.
  return Object.hasOwn(names, routineId)
}
