import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { endWaitingRun } from './endWaitingRun.ts'
import type { Scheduling } from './Scheduling.ts'
import { takeOver } from './takeOver.ts'

export const otherAccountMessage = 'Stopped because the selected provider or account changed.'

/**
 * The run, unless the user has chosen another AI account while it waited: a new one takes over then. It
 * could only fail and ask for a sign-in with the former account. The set-up sees to its runs itself.
 */
export async function checkAccount(
  scheduling: Scheduling,
  run: RoutineOccurrence,
): Promise<RoutineOccurrence | undefined> {
  if (run.setup || run.retry || isLocalOnlyContinuation(run)) return run
  const { settings, captureProfile } = scheduling
  const preference = await settings.ensureFor(run.routineIds[0]!)
  if (!isOtherAccount(run.requestedProfile, await captureProfile(preference.runProfile))) return run
  // First, for a crash in between must lose nothing.
  await takeOver(scheduling, preference, [run])
  return endWaitingRun(scheduling, run, 'cancelled', otherAccountMessage)
}

export function isOtherAccount(requested: RunProfile | null, current: RunProfile) {
  if (!requested) return false
  const { providerId, connectionId, accountScope } = requested
  return (
    providerId !== current.providerId ||
    connectionId !== current.connectionId ||
    (accountScope !== undefined &&
      current.accountScope !== undefined &&
      accountScope !== current.accountScope)
  )
}
