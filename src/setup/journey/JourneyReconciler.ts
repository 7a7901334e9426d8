/*
 * Compares the stored journey with its routine runs, the saved priorities and the tasks found,
 * stores what follows from them, and then lets the job queue enqueue pending jobs. Callers share
 * passes through `#current` and `#next`, so a burst of requests costs few of them. A paused
 * journey is only checked for having come to rest, and one with a start in progress is returned as
 * it is, because `LearningStart` is still changing its jobs.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { SetupJourney } from '../../shared/records/setupJourney.ts'
import { setupJobStateFor } from '../../shared/setup/setupJobStates.ts'
import type { SetupNeeds } from '../SetupNeeds.ts'
import type { JourneyRecord } from './JourneyRecord.ts'
import { readJobRuns } from './readJobRuns.ts'
import { type Findings, isShowingResult, reconciledJourney } from './reconciledJourney.ts'
import type { SetupJobQueue } from './SetupJobQueue.ts'

/** Keeps the journey in step with its runs, and asks for what comes next. */
export class JourneyReconciler {
  #needs: SetupNeeds
  #record: JourneyRecord
  #jobs: SetupJobQueue
  /** Whether a start is being prepared. */
  #isStarting: () => boolean
  #current: Promise<SetupJourney> | null = null
  #next: Promise<SetupJourney> | null = null

  constructor(
    needs: SetupNeeds,
    record: JourneyRecord,
    jobs: SetupJobQueue,
    isStarting: () => boolean,
  ) {
    this.#needs = needs
    this.#record = record
    this.#jobs = jobs
    this.#isStarting = isStarting
  }

  /** One at a time. Who asks during one gets the next: the one under way may have looked too early. */
  reconcile(): Promise<SetupJourney> {
    if (!this.#current) return this.#begin()
    // If B and C ask while A's pass runs, both get the same following pass: two passes serve three
    // callers. A failure of the first must not keep the next from beginning, so both outcomes are
    // ignored here.
    this.#next ??= this.#current.then(ignore, ignore).then(() => this.#begin())
    return this.#next
  }

  #begin() {
    // Cleared before the work begins: whoever asks from now on must get a further pass, not this
    // one, which may already have read the record.
    this.#next = null
    const work = this.#reconcile().finally(() => {
      if (this.#current === work) this.#current = null
    })
    this.#current = work
    return work
  }

  async #reconcile() {
    const journey = await this.#record.read()
    const store = this.#needs.routines()
    if (!store) return journey
    if (journey.reviewPausedAt) return this.#settlePause(journey)
    if (journey.startRequest && journey.startRequest.phase !== 'needs-attention') return journey

    const { jobs, initialAnchor, lifecycle } = journey
    // The three lookups don't depend on each other. Before there is an anchor, neither a result
    // nor tasks are looked for, and a completed journey needs no more tasks.
    const [found, firstResult, tasks] = await Promise.all([
      readJobRuns(store, jobs),
      initialAnchor ? this.#findResult() : null,
      initialAnchor && lifecycle !== 'completed' ? this.#findTasks() : [],
    ])
    const { clock, timezone, scheduler, picture } = this.#needs
    if ([...found.runs.values()].some(triesAgain)) scheduler().requestPass()
    const findings = { ...found, jobs, firstResult, tasks, now: clock.now(), timezone: timezone() }
    // All findings are gathered beforehand, because the change itself is synchronous and may be
    // applied twice: once as a trial and once to the latest record.
    const changed = await this.#record.change((latest) => reconciledJourney(latest, findings))
    // Needs the stored outcome: only there can be seen which of the jobs looked up above are gone.
    await this.#cancelReplaced(findings, changed)
    picture()?.holdAutomaticRefresh(firstResult !== null && isShowingResult(changed))
    return this.#jobs.enqueuePending()
  }

  async #settlePause({ journeyId }: SetupJourney) {
    const { running } = await this.#needs.scheduler().queue()
    // One routine of this journey still running, a source at work or a start being prepared is
    // enough to keep the pause unsettled.
    const isSettled =
      !this.#isStarting() &&
      !this.#needs.sources.isRunning() &&
      !running.some(({ setup }) => setup?.journeyId === journeyId)
    // The pause may have been lifted while the queue was being read, so it is looked at again.
    return this.#record.change((journey) =>
      journey.reviewPausedAt ? { ...journey, reviewPauseSettled: isSettled } : journey,
    )
  }

  /** A job that was asked for anew must not run twice. */
  async #cancelReplaced({ runs }: Findings, { jobs }: SetupJourney) {
    for (const [jobId, run] of runs) {
      const isReplaced = !jobs.some((job) => job.jobId === jobId)
      // Runs in other states are left alone, even when their job has been replaced.
      if (isReplaced && setupJobStateFor(run) === 'queued')
        await this.#needs.scheduler().cancel(run.occurrenceId)
    }
  }

  async #findResult(): Promise<Findings['firstResult']> {
    const picture = this.#needs.picture()
    try {
      const saved = await picture?.read()
      if (!picture || !saved) return null
      const { noteId, revision, localDate } = saved
      // Saved priorities that no longer stand in their sources count as no result, and so does a
      // failure to read them.
      const isProven = await picture.validateProof(revision, localDate)
      return isProven ? { kind: 'working-picture', noteId, localDate, revision } : null
    } catch (failure) {
      diagnostics.capture('setup.failed', failure, { stage: 'storage' })
      return null
    }
  }

  async #findTasks() {
    try {
      return await this.#needs.taskResults()
    } catch (failure) {
      diagnostics.capture('setup.failed', failure, { stage: 'storage' })
      // Null tells a failed lookup apart from an empty list, which means that no tasks were found.
      return null
    }
  }
}

function triesAgain(run: RoutineOccurrence) {
  // Both marks must be on the same step receipt; a step that is retryable but whose problem has no
  // automatic retry doesn't count.
  return (
    setupJobStateFor(run) === 'needs-attention' &&
    run.stepReceipts.some(({ retryable, problem }) => retryable && problem?.automaticRetry)
  )
}

function ignore() {
  // Its own caller learns of the failure.
}
