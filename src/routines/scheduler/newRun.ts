/*
 * Builds the queued record that the queueing steps save, stamped with the store generation, the
 * profile and the policy version of this moment. It writes nothing itself, so a caller can look up
 * the occurrenceId, or put its own in place, before recording the run. While the scheduler is
 * held, or when nothing handles the routine, it throws instead.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { BuiltInRoutines, routineTitle } from '../../shared/routines/BuiltInRoutines.ts'
import { newDispatch } from '../../shared/routines/dispatchTurns.ts'
import type { Scheduling } from './Scheduling.ts'

type Given = Pick<RoutineOccurrence, 'scheduledFor' | 'trigger'> &
  Partial<RoutineOccurrence> & {
    /** Tells runs apart that are due at the same time; the scheduled one has none of its own. */
    suffix?: string
  }

/** A run that waits for its first turn, not yet saved. */
export async function newRun(
  scheduling: Scheduling,
  preference: RoutinePreference,
  { suffix = 'scheduled', ...given }: Given,
): Promise<RoutineOccurrence> {
  const { workspaceId, clock, store, execution, captureProfile, policy } = scheduling
  const { routineId, runProfile, profileRevision = 0, controlRevision = 0 } = preference
  if (scheduling.mode === 'held') {
    throw new ProductError('conflict', 'Routine admission is waiting for the workspace change.')
  }
  if (!execution.handles(routineId)) {
    throw new ProductError('unsupported', `${routineTitle(routineId)} is not available yet.`)
  }
  const { version } = BuiltInRoutines.find(({ id }) => id === routineId)!
  const { scheduledFor, trigger, origin = 'normal' } = given
  // A run that was asked for leaves out the automatic revision; a catch-up run of normal origin
  // carries it.
  const isAsked = trigger === 'manual' || trigger === 'setup' || origin === 'setup'
  // Keeps the time down to the millisecond: 2026-03-04T05:06:07.089Z becomes 20260304050607089.
  // The same due time and suffix thus give the same id, by which queueDueRun recognises a run it
  // has saved before.
  const digits = scheduledFor.replace(/\D/g, '').slice(0, 17)
  // What the caller gave is spread last and wins over these defaults, as targetIds does over the
  // empty list.
  return {
    schemaVersion: 1,
    occurrenceId: `routine-${routineId}-${digits}-${suffix}`,
    workspaceId,
    generation: await store.generation(workspaceId),
    admittedPreferenceRevision: profileRevision,
    ...(!isAsked && { admittedAutomaticRevision: controlRevision }),
    routineIds: [routineId],
    definitionVersions: { [routineId]: version },
    dispatch: newDispatch(clock.now()),
    origin,
    setup: null,
    historyRange: null,
    state: 'queued',
    startedAt: null,
    completedAt: null,
    stepReceipts: [],
    requestedProfile: await captureProfile(runProfile),
    effectiveProfile: null,
    fallbackReason: null,
    policyVersion: (await policy()).version,
    attention: 'none',
    targetIds: [],
    retry: null,
    message: 'Queued.',
    ...given,
  }
}
