import { isSameJson } from '../../shared/isSameJson.ts'
import {
  isSetupJourneyOpen,
  type SetupFirstResult,
  type SetupJob,
  type SetupJourney,
  type SetupTaskItem,
} from '../../shared/records/setupJourney.ts'
import {
  isFirstSetupJob,
  isSetupJobActive,
  setupPhaseStatusOf,
} from '../../shared/setup/setupJobStates.ts'
import { isSetupReady, prepareSetupTasks } from '../../shared/setup/setupReadiness.ts'
import { jobOfRun } from './jobProgress.ts'
import type { JobRuns } from './readJobRuns.ts'
import { currentDayOf, renewedJob } from './setupJobRecords.ts'

export interface Findings extends JobRuns {
  /** The jobs for which the runs were read. */
  jobs: SetupJob[]
  /** Null without priorities that hold. */
  firstResult: Extract<SetupFirstResult, { kind: 'working-picture' }> | null
  /** Null when they could not be read. */
  tasks: SetupTaskItem[] | null
  now: Date
  timezone: string
}

/** The journey as it is after what its runs have done. */
export function reconciledJourney(journey: SetupJourney, findings: Findings): SetupJourney {
  const { firstResult } = findings
  const isProven = firstResult !== null
  const followed = journey.jobs.map((job) => followRun(journey, job, findings))

  const taskPreparation =
    journey.lifecycle === 'completed'
      ? journey.taskPreparation
      : prepareSetupTasks(followed, findings.tasks)
  const lifecycle = nextLifecycle(
    journey.lifecycle,
    isSetupReady(journey, taskPreparation, isProven),
  )

  const isOutdated =
    journey.workingPictureRefreshPending || (journey.lifecycle === 'ready' && !isProven)
  const renews =
    isOutdated &&
    // What the user is about to read must not change before their eyes.
    !(isProven && isShowingResult({ ...journey, lifecycle })) &&
    followed.some((job) => isPicture(job) && !isSetupJobActive(job) && !isRefused(job, findings))
  const jobs = renews
    ? followed.map((job) => (isPicture(job) ? renewedJob(job, findings.now.toISOString()) : job))
    : followed

  const { handoff } = journey
  const isHandoffCurrent =
    isProven &&
    handoff?.revision === firstResult.revision &&
    isSameJson(handoff.taskReferences, taskPreparation.references)
  return {
    ...journey,
    jobs,
    workingPictureRefreshPending: journey.workingPictureRefreshPending && !renews,
    // A start that has failed says so until the next one.
    recentStatus: journey.startRequest
      ? journey.recentStatus
      : setupPhaseStatusOf(jobs.filter(isFirstSetupJob)),
    extendedStatus: setupPhaseStatusOf(jobs.filter(({ phase }) => phase === 'extended')),
    taskPreparation,
    firstResult,
    lifecycle,
    handoff: isHandoffCurrent ? handoff : null,
  }
}

/** The user reads what was found: it stays as it is. */
export function isShowingResult(journey: SetupJourney) {
  return isSetupJourneyOpen(journey) && journey.lifecycle === 'ready'
}

function nextLifecycle(lifecycle: SetupJourney['lifecycle'], isReady: boolean) {
  if (lifecycle === 'completed') return lifecycle
  if (isReady) return 'ready'
  return lifecycle === 'ready' ? 'active' : lifecycle
}

function isPicture({ kind }: SetupJob) {
  return kind === 'working-picture'
}

/** The AI's allowance is used up: until it comes back, each try would only fail in the same way. */
function isRefused({ problem }: SetupJob, { now }: Findings) {
  return Date.parse(problem?.retryNotBefore ?? '') > now.getTime()
}

function followRun(journey: SetupJourney, job: SetupJob, findings: Findings) {
  const { jobs, runs, lost, now } = findings
  const read = jobs.find(({ jobId }) => jobId === job.jobId)
  // It has got another run since.
  if (read?.routineOccurrenceId !== job.routineOccurrenceId) return job
  // On another computer, or after a restore, nobody would ever do this work.
  if (lost.has(job.jobId) && isSetupJobActive(job)) return renewedJob(job, now.toISOString())
  const run = runs.get(job.jobId)
  if (!run) return job
  const followed = jobOfRun(job, run)
  return isOfAnotherDay(journey, followed, run.targetIds, findings)
    ? renewedJob(job, now.toISOString())
    : followed
}

/** Meetings and briefs of a day that is over are of no use for the first priorities. */
function isOfAnotherDay(
  journey: SetupJourney,
  job: SetupJob,
  [askedFor]: string[],
  { now, timezone, firstResult }: Findings,
) {
  const today = currentDayOf(job, now, timezone)
  if (!today || askedFor === today || journey.lifecycle === 'completed') return false
  if (job.state === 'queued') return true
  const isOver = job.state === 'completed' || job.state === 'needs-attention'
  return isOver && !firstResult && isSetupJourneyOpen(journey)
}
