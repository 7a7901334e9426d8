/*
 * Finds the runs that are stored as running although no turn and no held interruption accounts for
 * them, and gives each a new state. The state depends on why the run stopped, whether its routine
 * is still enabled and whether its steps have had effects. Each result is recorded first and
 * announced afterwards.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { changesMemory, type RoutinePreference } from '../../shared/records/routines.ts'
import {
  reconcileInterruptedOccurrence,
  settleInterruptedRetry,
} from '../../shared/routines/interruptedRuns.ts'
import { receiptHasEffects } from '../../shared/routines/stepReceipts.ts'
import type { Scheduling } from './Scheduling.ts'

/** Settles the runs that nobody works on any more, since the application has ended in between. */
export async function settleCutOffRuns(scheduling: Scheduling) {
  const { workspaceId, clock, store, turns, interruptions, faults, announce } = scheduling
  await interruptions.saveWaiting()
  const active = await store.activeOccurrences(workspaceId)
  // The stored state alone proves nothing, since a run with a live turn is also stored as running.
  const cutOff = active.filter(
    ({ occurrenceId, state }) =>
      state === 'running' && !turns.has(occurrenceId) && !interruptions.holds(occurrenceId),
  )
  if (!cutOff.length) return
  const preferences = await scheduling.settings.ensure()
  for (const run of cutOff) {
    const { occurrenceId } = run
    await faults.apart(`run:${occurrenceId}`, async () => {
      const settled = settle(run, preferences, clock.now())
      await store.recordOccurrence(settled)
      announce(settled)
    })
  }
}

function settle(
  run: RoutineOccurrence,
  preferences: RoutinePreference[],
  now: Date,
): RoutineOccurrence {
  const { routineIds, interruptionReason, setup, trigger, origin, retry, stepReceipts } = run
  // The checks below go from the strongest reason to the weakest: a stop by the user wins over a
  // disabled routine, and both win over any attempt to go on.
  const ended = { ...run, completedAt: now.toISOString() }
  const cancelled = { ...ended, state: 'cancelled', attention: 'none' } as const
  if (interruptionReason === 'user-cancelled') return { ...cancelled, message: 'Stopped by you.' }

  // The origin counts beside the trigger, so a catch-up run with a manual origin still goes on
  // after its routine was disabled.
  const isAutomatic = !setup && trigger !== 'manual' && origin !== 'manual'
  const isDisabled = preferences.some(
    ({ routineId, enabled }) => !enabled && routineIds.includes(routineId),
  )
  if (isAutomatic && isDisabled) return { ...cancelled, message: 'This routine was disabled.' }

  // Their changes are recorded one by one, so that recovery can compare them.
  if (routineIds.every(changesMemory)) return reconcileInterruptedOccurrence(run, now)
  if (retry?.automatic) return settleInterruptedRetry(run, now)
  // Without effects nothing would be done twice, so the run can queue again; an empty list of
  // receipts counts as such. It is built from the run itself, not from the ended copy.
  if (!stepReceipts.some(receiptHasEffects)) {
    return {
      ...run,
      state: 'queued',
      startedAt: null,
      completedAt: null,
      attention: 'none',
      message: 'Continuing saved work after restart.',
    }
  }
  return {
    ...ended,
    state: 'failed',
    attention: 'failure',
    message: 'Interrupted when the app closed.',
  }
}
