/*
 * Turns the routine queue and the set-up's jobs into one line of text, or null when there is
 * nothing to announce. The queue is asked first, for the task search and then for the reading of
 * mail. Only if neither answers, and the set-up is neither paused nor without an anchor, do its
 * own jobs decide.
 */
import type { RoutineQueueView } from '../../../../shared/records/routineOverview.ts'
import type { SetupJob, SetupJourney } from '../../../../shared/records/setupJourney.ts'

const finding = 'Finding tasks…'
const queued = 'Task review queued'
const waiting = 'Waiting for email review…'

/** Says whether more suggestions are on their way. */
export function taskReviewStatus(setup: SetupJourney, queue: RoutineQueueView) {
  const isRunning = (routineId: string) =>
    queue.running.some(({ routineIds }) => routineIds.some((id) => id === routineId))
  // Waiting for capacity counts as next; being paused or scheduled does not.
  const isNext = (routineId: string) =>
    queue.queued.some(
      ({ occurrence, waitingReason }) =>
        occurrence.routineIds.some((id) => id === routineId) && !isLater(waitingReason),
    )

  if (isRunning('task-capture')) return finding
  if (isNext('task-capture')) return queued
  // Stands below the two checks on 'task-capture', so a paused set-up still shows a search that
  // runs or is next, but hides the waiting for mail.
  if (setup.lifecycle === 'paused' || setup.reviewPausedAt) return null
  if (isRunning('email-triage') || isNext('email-triage')) return waiting
  return setup.initialAnchor ? setupReviewStatus(setup.jobs, queue) : null
}

/** Of the set-up's jobs: mail is read first, and then searched for tasks. */
function setupReviewStatus(jobs: readonly SetupJob[], queue: RoutineQueueView) {
  const isPutOff = (job: SetupJob | undefined) =>
    queue.queued.some(
      ({ occurrence, waitingReason }) =>
        isLater(waitingReason) && occurrence.occurrenceId === job?.routineOccurrenceId,
    )
  // The first job that yields a line wins, so the order of the jobs matters.
  for (const job of jobs) {
    if (!job.kind.startsWith('commitments-')) continue
    // Pairs a search with the mail of the same span: 'commitments-recent' belongs to
    // 'email-recent'.
    const email = jobs.find(({ kind }) => kind === job.kind.replace('commitments-', 'email-'))
    if (isPutOff(job) || isPutOff(email)) continue
    if (job.state === 'running') return finding
    if (job.state === 'queued') return queued
    if (!['pending', 'completed', 'skipped'].includes(job.state)) continue
    // Comes before the test for 'pending', so even a completed search says it waits while its mail
    // is still being read.
    if (email && ['pending', 'queued', 'running'].includes(email.state)) return waiting
    if (job.state !== 'pending') continue
    // Mail in another state, such as a failed one, gives no line, and the loop goes on to the next
    // job.
    if (!email || ['completed', 'skipped'].includes(email.state)) return queued
  }
  return null
}

const isLater = (reason: string) => reason === 'paused' || reason === 'scheduled'
