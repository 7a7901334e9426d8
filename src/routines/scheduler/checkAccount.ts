import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { endWaitingRun, isOtherAccount, otherAccountMessage } from '../retries/checkRetry.ts'
import type { Scheduling } from './Scheduling.ts'
import { takeOver } from './takeOver.ts'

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
