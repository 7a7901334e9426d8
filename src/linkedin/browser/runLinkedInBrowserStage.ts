import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import {
  type AiStageOptions,
  type AiStageRegistry,
  runAiStage,
} from '../../runtime/stages/runAiStage.ts'
import { claimRetryOrYield, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { LinkedInAccessError } from '../LinkedInAccessError.ts'
import type { WindowExecution } from '../LinkedInBatchWindow.ts'

/** What each run of a turn is given. */
export interface LinkedInRequest {
  profile: RunProfile
  signal: AbortSignal
  execution: WindowExecution
  /** Comes just before the run, and fails when there is no time or no right for it any more. */
  beforeRun(runId: string): Promise<void>
}

const readThePage =
  'The previous turn completed browser inventory or navigation only and did not read a page. Browser lists and tab context are not LinkedIn evidence. Refresh the connection context once. If a connected browser is available, use its observed ID, create a dedicated tab, navigate separately, and read the loaded page or screenshot through that tab’s observed ID before deciding availability. Do not guess browser IDs, switch accounts, bypass a challenge, or claim an empty successful inbox. If no browser is connected, return unavailable and stop.'

/**
 * One run in the user's browser. Models like to stop once they see that there is a browser; one that
 * has read no page, though nothing kept it from it, gets a second chance within the same time.
 */
export async function runLinkedInBrowserStage(
  registry: AiStageRegistry,
  { execution, signal }: LinkedInRequest,
  { timeoutMs, ...stage }: AiStageOptions & { timeoutMs: number },
) {
  const { now } = execution
  const deadlineAt = Math.min(now().getTime() + timeoutMs, execution.deadlineAt)
  const attempt = async (prompt: string, isLast: boolean) => {
    let feedback = { observedRead: false, deniedCalls: 0, failedCalls: 0 }
    let hasFeedback = false
    try {
      const { value } = await runAiStage(registry, {
        ...stage,
        prompt,
        timeoutMs: remainingTime(timeoutMs, { deadlineAt, now }),
        onSourceFeedback(given) {
          feedback = given
          hasFeedback = true
        },
      })
      return { value, deniedCalls: feedback.deniedCalls }
    } catch (cause) {
      if (!hasFeedback || feedback.observedRead) throw cause
      if (feedback.deniedCalls) throw new LinkedInAccessError('read-blocked', { cause })
      if (!isInvalidOutput(cause)) throw cause
      if (isLast || feedback.failedCalls) throw new LinkedInAccessError('read-failed', { cause })
    }
  }
  const first = await attempt(stage.prompt, false)
  if (first) return first
  await claimRetryOrYield({ ...execution, deadlineAt }, signal)
  return (await attempt(`${stage.prompt}\n${readThePage}`, true))!
}

function isInvalidOutput(failure: unknown) {
  return failure instanceof RoutineStageError && failure.failureCode === 'invalid-output'
}
