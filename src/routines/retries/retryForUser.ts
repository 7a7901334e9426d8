/*
 * Lets the user try failed work again at once. The failed issues of the run are planned one by one
 * through recovery, queueRetry queues each plan or finds the retry that covers it, and expedite
 * makes the result due now. The scheduler is asked for a pass after at least one retry has been
 * found; otherwise the user gets a conflict.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { alreadyRecovered } from '../../shared/routines/alreadyRecovered.ts'
import { isBeyondRecovery } from '../../shared/routines/automaticRetries.ts'
import { newDispatch } from '../../shared/routines/dispatchTurns.ts'
import type { Scheduling } from '../scheduler/Scheduling.ts'
import { tellOfRun } from '../scheduler/tellOfRun.ts'
import { assertNotStopped, queueRetry } from './queueRetry.ts'

/** How many targets one press may plan anew: each may ask the provider whether it works again. */
const mostTargets = 12

/** Tries again what has failed in a run, or in one step of it. Answers the first retry. */
export async function retryForUser(scheduling: Scheduling, occurrenceId: string, stepId?: string) {
  const { workspaceId, store, storage, issues, settings, recovery, queue } = scheduling
  await storage.require()
  const source = await store.occurrence(occurrenceId)
  if (!source) throw new ProductError('not-found', 'Routine occurrence not found')
  assertNotStopped(source)

  const failed = (await issues.listForRecovery(workspaceId, source.routineIds)).filter(
    (issue) => issue.occurrenceId === occurrenceId && (!stepId || issue.stepId === stepId),
  )
  // Must come before the next check, because every() is true for an empty list and would report a
  // passed date instead.
  if (!failed.length) throw new ProductError('conflict', alreadyRecovered)
  if (failed.every(({ recoveryState }) => recoveryState === 'expired')) {
    const message = 'This briefing date has passed. Open Today for the current briefing.'
    throw new ProductError('conflict', message)
  }
  // Shared by all issues of this call, not counted anew for each.
  let left = mostTargets
  const retries: RoutineOccurrence[] = []
  for (const issue of failed.filter((issue) => !isBeyondRecovery(issue))) {
    if (left <= 0) break
    if (!(await settings.ensureFor(issue.routineId)).enabled) {
      throw new ProductError('cancelled', 'This routine is disabled.')
    }
    // Each question uses one up, the refused one as well: twelve answers are true, the thirteenth
    // is false and leaves -1. That is why the loop above tests for zero or less.
    const keepGoing = async () => left-- > 0
    const plans = await recovery.plan(issue, source, { keepGoing, isForUser: true })
    for (const plan of plans) {
      retries.push(await expedite(scheduling, await queueRetry(scheduling, issue, plan)))
    }
  }
  const [first] = retries
  if (!first) {
    const message = 'No safe unfinished work is available to retry. Refresh the run details.'
    throw new ProductError('conflict', message)
  }
  tellOfRun(source, 'routine.retry', { outcome: 'queued' })
  queue.requestPass()
  return first
}

/** The user waits for it now. */
async function expedite({ store, clock }: Scheduling, run: RoutineOccurrence) {
  const now = clock.now()
  const isDue = Date.parse(run.scheduledFor) <= now.getTime()
  // Running work is left as it is. So is a manual run that is already due, so pressing again does
  // not move its queue time.
  if (run.state === 'running' || (run.trigger === 'manual' && isDue)) return run
  const expedited: RoutineOccurrence = {
    ...run,
    scheduledFor: now.toISOString(),
    trigger: 'manual',
    origin: 'retry',
    dispatch: { ...(run.dispatch ?? newDispatch(now)), queuedAt: now.toISOString() },
    message: 'Retry requested.',
  }
  await store.recordOccurrence(expedited)
  return expedited
}
