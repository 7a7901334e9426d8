/*
 * Goes through the jobs of a set-up journey by sequence and turns those that are due into
 * scheduler runs. A pass reads the journey anew before each job, checks that the job has something
 * to work on, renews it if it was already done, asks for the run and notes the answer in the
 * record. Changes go through changeJob, which does nothing when the job has moved to another state
 * meanwhile. The closed flag and the journey's own conditions are checked again after waits, as
 * either may change while a call is under way.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import type { SetupJob, SetupJourney } from '../../shared/records/setupJourney.ts'
import { PrioritiesSourceError } from '../../shared/records/workingPicture.ts'
import { setupRecentRange } from '../../shared/setup/setupHistoryWindows.ts'
import {
  isSetupImport,
  isSetupJobActive,
  setupJobStateFor,
} from '../../shared/setup/setupJobStates.ts'
import type { SetupNeeds } from '../SetupNeeds.ts'
import type { JourneyRecord } from './JourneyRecord.ts'
import { renewedJob, routineRequestOf } from './setupJobRecords.ts'

/** Asks the scheduler for the runs of the set-up, in order, as soon as each has something to work on. */
export class SetupJobQueue {
  #needs: SetupNeeds
  #record: JourneyRecord
  #passes = new KeyedSerialQueue()
  #isClosed = false

  constructor(needs: SetupNeeds, record: JourneyRecord) {
    this.#needs = needs
    this.#record = record
  }

  /** Queues all that is due; answers the journey afterwards. */
  async enqueuePending() {
    const before = await this.#latest()
    if (!mayQueue(before)) return before
    return this.#passes.run('jobs', async () => {
      const { jobs } = await this.#latest()
      // The ids and their order come from one reading, while the job itself is looked up again
      // below. A job renewed on the way gets a new id, so this pass doesn't meet it twice.
      for (const { jobId } of jobs.toSorted((a, b) => a.sequence - b.sequence)) {
        const journey = await this.#latest()
        if (this.#isClosed || !mayQueue(journey)) break
        const job = journey.jobs.find((each) => each.jobId === jobId)
        if (job && !isSetupImport(job)) await this.#consider(journey, job)
      }
      return this.#latest()
    })
  }

  /** Changes one job, while it still is as it was. */
  changeJob(job: SetupJob, change: (job: SetupJob) => SetupJob) {
    // Compares just the id and the state: a job that was read as pending and is queued by now
    // can't be set to skipped, whereas newer progress alone doesn't hold a change back.
    return this.#record.change((journey) => ({
      ...journey,
      jobs: journey.jobs.map((stored) =>
        stored.jobId === job.jobId && stored.state === job.state ? change(stored) : stored,
      ),
    }))
  }

  /** Ends after the job at hand. */
  async close() {
    // The flag comes first, so that a pass under way stops at its next check; the empty task under
    // the same key then waits for it to end.
    this.#isClosed = true
    await this.#passes.run('jobs', () => {})
  }

  /** It is asked for between any two jobs, and the file would have to be read each time. */
  async #latest() {
    return this.#record.latest ?? this.#record.read()
  }

  async #consider(journey: SetupJourney, job: SetupJob) {
    const isDone = job.state === 'completed' || job.state === 'skipped'
    // Finished searches for tasks are considered again, as there may be new ones to find; other
    // jobs get further only while pending.
    const looksAgain = isDone && findsTasks(job)
    if (job.state !== 'pending' && !looksAgain) return
    // The brief stays pending while the calendar is under way, for a later pass to take up.
    if (job.kind === 'briefing-current' && journey.jobs.some(isCalendarUnderWay)) return
    let hasWork: boolean
    try {
      hasWork = await this.#hasWork(journey, job)
    } catch (failure) {
      diagnostics.capture('setup.failed', failure, { stage: 'storage' })
      const problem = failure instanceof PrioritiesSourceError ? failure.problem : unreadable
      await this.changeJob(job, (stored) => ({ ...stored, state: 'needs-attention', problem }))
      return
    }
    if (!hasWork) {
      // Whatever still comes in may give it something to do.
      const { jobs } = await this.#latest()
      const mayCome = jobs.some(isCollecting) || this.#needs.sources.isBringingIn()
      // For jobs other than the task searches, no later pass goes back on skipped, so it is set
      // only when nothing more can come.
      if (!looksAgain && !mayCome)
        await this.changeJob(job, (stored) => ({ ...stored, state: 'skipped' }))
      return
    }
    const due = looksAgain ? renewedJob(job, this.#record.now()) : job
    // The renewed job has to be stored before the run is asked for: #ask looks for its new id in
    // the journey and would cancel the run if it were missing.
    if (looksAgain) await this.changeJob(job, () => due)
    await this.#ask(due)
  }

  async #hasWork({ initialAnchor }: SetupJourney, job: SetupJob) {
    if (!findsTasks(job)) return this.#needs.hasEvidence(job.kind)
    const anchor = initialAnchor ?? this.#record.now()
    const range = job.historyRange ?? setupRecentRange(anchor, this.#needs.timezone())
    return this.#needs.hasPendingTasks(range)
  }

  async #ask(job: SetupJob, isFirstTry = true): Promise<void> {
    const { clock, timezone, scheduler } = this.#needs
    const journey = await this.#latest()
    if (this.#isClosed || !mayQueue(journey)) return
    const request = routineRequestOf(journey, job, { now: clock.now(), timezone: timezone() })
    try {
      const run = await scheduler().enqueue(request)
      const { jobs } = await this.changeJob(job, (stored) => ({
        ...stored,
        state: setupJobStateFor(run),
        routineOccurrenceId: run.occurrenceId,
      }))
      // The user has changed the plan meanwhile.
      if (!jobs.some(({ jobId }) => jobId === job.jobId)) await scheduler().cancel(run.occurrenceId)
    } catch (failure) {
      // A stop came before the run was noted here, and since then another day has begun.
      const isOutdated = failure instanceof ProductError && failure.code === 'conflict'
      // Just one conflict is answered with a renewed job; a second one, like other failures, goes
      // to the caller.
      if (!isOutdated || !isFirstTry) throw failure
      const renewed = renewedJob(job, this.#record.now())
      await this.changeJob(job, () => renewed)
      await this.#ask(renewed, false)
    }
  }
}

const unreadable: RoutineProblem = {
  code: 'source-unavailable',
  summary: 'Saved information could not be read',
  resolution: 'Retry reading the saved material. Other sources can continue.',
  action: 'retry',
}

/**
 * A start request holds the queue back until it reaches the phase 'queueing-review'.
 */
function mayQueue({ initialAnchor, reviewPausedAt, startRequest }: SetupJourney) {
  const isStarting = startRequest && startRequest.phase !== 'queueing-review'
  return Boolean(initialAnchor) && !reviewPausedAt && !isStarting
}

function findsTasks({ kind }: SetupJob) {
  return kind.startsWith('commitments')
}

function isCalendarUnderWay(job: SetupJob) {
  return job.kind === 'calendar-current' && isSetupJobActive(job)
}

function isCollecting(job: SetupJob) {
  const { kind } = job
  const collects = kind.startsWith('email') || kind.startsWith('calendar') || isSetupImport(job)
  return collects && isSetupJobActive(job)
}
