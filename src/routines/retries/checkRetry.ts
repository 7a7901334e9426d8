/*
 * Decides whether a due retry may go on. A run without supervision passes unchanged; for others
 * the routine must still be enabled, the account the same, and a matching issue must be authorized
 * by recovery. Where one of these fails, the run is ended with a message that tells why.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { isOtherAccount, otherAccountMessage } from '../scheduler/checkAccount.ts'
import { endWaitingRun } from '../scheduler/endWaitingRun.ts'
import type { Scheduling } from '../scheduler/Scheduling.ts'
import { issueMatchesRetry } from './issueMatchesRetry.ts'

/** A due retry, limited to what may be tried now. Nothing when it has ended instead. */
export async function checkRetry(
  scheduling: Scheduling,
  run: RoutineOccurrence,
): Promise<RoutineOccurrence | undefined> {
  if (!run.retry?.supervision) return run
  const { settings, issues, recovery, captureProfile, workspaceId } = scheduling
  const preference = await settings.ensureFor(run.routineIds[0]!)
  if (!preference.enabled) {
    return endWaitingRun(scheduling, run, 'cancelled', 'Stopped because this routine was disabled.')
  }
  if (isOtherAccount(run.requestedProfile, await captureProfile(preference.runProfile))) {
    return endWaitingRun(scheduling, run, 'cancelled', otherAccountMessage)
  }
  const open = await issues.listForRecovery(workspaceId, run.routineIds)
  const issue = open.find((issue) => issueMatchesRetry(run, issue))
  // What recovery returns takes the place of the given run, so a caller must go on with the result
  // and not with its own copy.
  const authorized = issue && (await recovery.authorize(run, issue))
  if (authorized) return authorized
  const message = 'Recovery is waiting for its next eligible turn or is no longer needed.'
  return endWaitingRun(scheduling, run, 'skipped', message)
}
