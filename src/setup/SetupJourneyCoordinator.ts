/*
 * Turns the user's steps, the progress of runs and finished imports into changes of one stored
 * journey. A change is a function from the stored journey to the next one; giving back the same
 * object means that nothing is written or announced. The record and the job queue are shared with
 * the helpers that start the learning, reconcile the journey and hand it over. Where a step also
 * concerns the sources, the picture or the scheduler, they are told in an order that matters, and
 * many methods end by reconciling or by queueing pending jobs.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import { isSameJson } from '../shared/isSameJson.ts'
import type { RoutineOccurrence } from '../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../shared/records/routineOverview.ts'
import type {
  SetupHistoryWindow,
  SetupJobKind,
  SetupJourney,
  SetupStep,
} from '../shared/records/setupJourney.ts'
import { isActiveOccurrence } from '../shared/routines/occurrenceAdmission.ts'
import { planSetupJobs } from '../shared/setup/planSetupJobs.ts'
import { isSetupJobActive } from '../shared/setup/setupJobStates.ts'
import { JourneyReconciler } from './journey/JourneyReconciler.ts'
import { JourneyRecord } from './journey/JourneyRecord.ts'
import { jobInProgress } from './journey/jobProgress.ts'
import { LearningStart } from './journey/LearningStart.ts'
import { isShowingResult } from './journey/reconciledJourney.ts'
import { SetupHandover } from './journey/SetupHandover.ts'
import { SetupJobQueue } from './journey/SetupJobQueue.ts'
import { fitJobs, newJob, renewedJob } from './journey/setupJobRecords.ts'
import type { SetupNeeds } from './SetupNeeds.ts'

/** What a finished import has brought in. */
interface ImportResult {
  kind: 'library-import' | 'conversation-import'
  batchId: string
}

const mostImported = 1_000_000

/** Leads the user of one workspace through setup; the only one that changes its journey. */
export class SetupJourneyCoordinator {
  #needs: SetupNeeds
  #record: JourneyRecord
  #jobs: SetupJobQueue
  #start: LearningStart
  #reconciler: JourneyReconciler
  #handover: SetupHandover

  constructor(needs: SetupNeeds) {
    this.#needs = needs
    this.#record = new JourneyRecord(needs)
    this.#jobs = new SetupJobQueue(needs, this.#record)
    // The start needs the state and the reconciler needs to know of the start, so each gets a
    // function that is called later. Calling the state during construction would fail, as the
    // reconciler isn't there yet.
    this.#start = new LearningStart(needs, this.#record, this.#jobs, () => this.state())
    const isStarting = () => this.#start.isUnderWay
    this.#reconciler = new JourneyReconciler(needs, this.#record, this.#jobs, isStarting)
    this.#handover = new SetupHandover(needs, this.#record, this.#reconciler, this.#jobs)
  }

  /** As it was when it was last read or changed: for those who can't wait. */
  get latest() {
    return this.#record.latest
  }

  /** Whether the review looks for tasks by itself, or will after its pause. */
  get findsTasks() {
    // Works from the journey in memory, so it is false until one has been read. A paused review
    // counts whatever its jobs are.
    const { latest } = this
    const isUnderWay = latest?.jobs.some(
      (job) => job.kind.startsWith('commitments-') && isSetupJobActive(job),
    )
    return Boolean(latest?.reviewPausedAt || isUnderWay)
  }

  /** As it is stored. */
  snapshot() {
    return this.#record.read()
  }

  /** As it is after what its runs have done since. */
  state() {
    return this.#reconciler.reconcile()
  }

  // The user's way through the screens.

  begin() {
    // Only a journey that has not started is changed, so beginning twice is harmless.
    return this.#record.change((journey) =>
      journey.lifecycle === 'not-started'
        ? { ...journey, lifecycle: 'active', dismissedAt: null }
        : journey,
    )
  }

  /** Takes up setup where the user left it. */
  resume() {
    // A journey that is ready or completed stays so; only one not started or paused becomes
    // active.
    return this.#record.change((journey) => ({
      ...journey,
      lifecycle: isUnderWay(journey) ? journey.lifecycle : 'active',
      dismissedAt: null,
    }))
  }

  /** The user puts setup aside. What was prepared for its last screen no longer counts. */
  async dismiss() {
    const journey = await this.#record.change((stored) => ({
      ...stored,
      dismissedAt: this.#record.now(),
      handoff: null,
    }))
    // The hold follows the review: leaving setup during a pause keeps automatic refreshes back,
    // otherwise they may go on.
    this.#needs.picture()?.holdAutomaticRefresh(journey.reviewPausedAt !== null)
    return journey
  }

  dismissTodayReminder() {
    // A second dismissal keeps the time of the first.
    return this.#record.change((journey) => ({
      ...journey,
      todayReminderDismissedAt: journey.todayReminderDismissedAt ?? this.#record.now(),
    }))
  }

  /** To the choice of sources. */
  continueToContext(accountCount: number) {
    // The account count is stored as 10 at most: 14 accounts are noted as 10.
    return this.#record.change((journey) => ({
      ...journey,
      lifecycle: 'active',
      currentStep: 'sources',
      checked: { ...journey.checked, accountCount: Math.min(accountCount, 10) },
      dismissedAt: null,
    }))
  }

  visit(step: SetupStep) {
    return this.#record.change((journey) => {
      // Checked within the change, against the stored journey. The error leaves the step as it
      // was.
      const hasDay = journey.lifecycle === 'ready' || journey.lifecycle === 'completed'
      if (step === 'your-day' && !hasDay)
        throw conflict('Prepare a useful result before opening your day.')
      return { ...journey, currentStep: step }
    })
  }

  async selectionsChanged(ids: string[]) {
    // Comes first: if it fails, the stored selection remains as it was.
    await this.#needs.picture()?.invalidate({ resetSourceReview: true })
    // A ready journey falls back to active because its first result no longer fits the sources,
    // which closes the last screen again. A completed one stays completed.
    return this.#record.change((journey) => ({
      ...journey,
      sourceSelectionIds: ids,
      partialCoverageAccepted: false,
      handoff: null,
      firstResult: null,
      lifecycle: journey.lifecycle === 'completed' ? 'completed' : 'active',
    }))
  }

  /** The user goes on with what there is. */
  async acceptPartial() {
    await this.#record.change((journey) => ({ ...journey, partialCoverageAccepted: true }))
    return this.state()
  }

  taskResults() {
    return this.#needs.taskResults()
  }

  prepareHandoff() {
    return this.#handover.prepare()
  }

  acknowledgeCompletion(token: string) {
    return this.#handover.acknowledge(token)
  }

  // The review of the sources.

  requestStartLearning(options?: { background?: boolean }) {
    return this.#start.request(options)
  }

  resumeLearningStart() {
    this.#start.resume()
  }

  /**
   * The pause is stored before anything is stopped, so it stands even if stopping fails. Pausing
   * again keeps the first time but marks the pause as unsettled, and resumeReview refuses until it
   * is settled.
   */
  async pause() {
    const { journeyId } = await this.#record.change((journey) => ({
      ...journey,
      reviewPausedAt: journey.reviewPausedAt ?? this.#record.now(),
      reviewPauseSettled: false,
    }))
    this.#needs.picture()?.holdAutomaticRefresh(true)
    await this.#needs.sources.pause()
    await this.#needs.scheduler().pauseSetup(journeyId)
    return this.state()
  }

  async resumeReview() {
    // Reconciles first, so that the check of the settled pause sees what the runs have done since.
    const journey = await this.state()
    if (!journey.reviewPausedAt) return journey
    if (!journey.reviewPauseSettled) {
      throw conflict('Review is still pausing. Resume when the current work has stopped.')
    }
    // The pause is lifted in the record before the others are woken, so that whoever then reads
    // the journey no longer finds it paused.
    await this.#record.change((stored) => ({
      ...stored,
      reviewPausedAt: null,
      reviewPauseSettled: false,
    }))
    this.#needs.picture()?.holdAutomaticRefresh(false)
    this.#needs.sources.resume()
    this.#start.resume()
    this.#needs.scheduler().requestPass()
    return this.state()
  }

  /**
   * Before the start only the number of days is stored. Afterwards the extended jobs are planned
   * anew, and runs that are no longer wanted are cancelled.
   */
  async changeHistoryWindow(days: SetupHistoryWindow) {
    // The start plans it all, and finding the accounts can take a minute.
    const before = await this.#record.change((journey) =>
      journey.initialAnchor ? journey : { ...journey, historyWindowDays: days },
    )
    // Before the start this is true in any case, since the change above has just stored these
    // days. After it, only an unchanged window ends here.
    if (before.historyWindowDays === days) return before
    const resources = await this.#needs.resources()
    const changed = await this.#record.change((journey) => {
      // The window is counted from the first anchor, not from today, so that a job planned earlier
      // can be found again by its range.
      const now = this.#record.now()
      const anchor = journey.initialAnchor ?? now
      const timeZone = this.#needs.timezone()
      // A job of the same kind and range is kept with its id, state and run; only the others are
      // new. Jobs of other phases are not touched.
      const history = planSetupJobs({ anchor, timeZone, days, resources })
        .filter(({ phase }) => phase === 'extended')
        .map(
          (planned) =>
            journey.jobs.find(
              ({ kind, historyRange }) =>
                kind === planned.kind && isSameJson(historyRange, planned.historyRange),
            ) ?? newJob(planned, now),
        )
      const others = journey.jobs.filter(({ phase }) => phase !== 'extended')
      return { ...journey, historyWindowDays: days, jobs: fitJobs([...others, ...history]) }
    })
    // The dropped jobs are found only in the earlier journey. Their runs are cancelled once the
    // new plan is stored, and only where a job has a run and is still active.
    const kept = new Set(changed.jobs.map(({ jobId }) => jobId))
    for (const job of before.jobs) {
      const { jobId, routineOccurrenceId } = job
      if (!kept.has(jobId) && routineOccurrenceId && isSetupJobActive(job))
        await this.#needs.scheduler().cancel(routineOccurrenceId)
    }
    return this.#jobs.enqueuePending()
  }

  async retryJob(kind: SetupJobKind) {
    const journey = await this.#record.read()
    // The stored journey is enough here: a paused review has to be resumed first, or the retry
    // would start work during the pause.
    if (journey.reviewPausedAt)
      throw conflict('Resume the paused review before retrying this work.')
    const job = journey.jobs.find((each) => each.kind === kind)
    // Only these three states can be retried. A kind without a job is refused in the same way.
    if (!job || !['needs-attention', 'cancelled', 'completed'].includes(job.state)) {
      throw conflict('This work is already waiting or running.')
    }
    const { routineOccurrenceId, problem } = job
    const run =
      routineOccurrenceId && (await this.#needs.routines()?.occurrence(routineOccurrenceId))
    // If the run is still known and its problem asks for a retry, the scheduler repeats it and the
    // job follows the new run. Otherwise, as for a completed job without a problem, the job is
    // renewed and queued like any pending one.
    if (run && problem?.action === 'retry') {
      const retry = await this.#needs.scheduler().retry(run.occurrenceId)
      return this.#jobs.changeJob(job, (stored) => ({
        ...stored,
        state: 'queued',
        routineOccurrenceId: retry.occurrenceId,
        problem: null,
      }))
    }
    await this.#jobs.changeJob(job, () => renewedJob(job, this.#record.now()))
    return this.#jobs.enqueuePending()
  }

  // What runs and imports bring.

  /** Sources have changed, so the priorities are to be prepared again. */
  async evidenceSettled() {
    // Marks the picture for a refresh and wakes skipped jobs: a skipped briefing becomes pending,
    // a completed one stays completed.
    await this.#record.change((journey) => {
      // The start prepares them anyway.
      if (!journey.initialAnchor) return journey
      return {
        ...journey,
        workingPictureRefreshPending: true,
        jobs: journey.jobs.map((job) =>
          job.state === 'skipped' && /^(commitments|briefing)/.test(job.kind)
            ? { ...job, state: 'pending' }
            : job,
        ),
        handoff: isShowingResult(journey) ? journey.handoff : null,
      }
    })
    return this.state()
  }

  /** After each turn of a run of the setup. */
  async settleTurn(run: RoutineOccurrence) {
    // A run that is still active counts only when it will continue, triages email and setup is not
    // completed. An ended run counts if one of its routines brings evidence. In other cases the
    // journey is just reconciled.
    const isUseful = isActiveOccurrence(run)
      ? run.continuation && run.routineIds.includes('email-triage') && !this.#isCompleted
      : run.routineIds.some(bringsEvidence)
    await (isUseful ? this.evidenceSettled() : this.state())
  }

  /** Of any run. */
  async observeRoutineProgress(event: RoutineProgressEvent) {
    // Progress comes often and from all runs, so the journey in memory decides whether an event
    // matters. Before the start none does.
    const { latest } = this
    if (!latest?.initialAnchor) return
    const { occurrenceId, phase, routineIds } = event
    const isOfSetup = (job: { routineOccurrenceId: string | null }) =>
      job.routineOccurrenceId === occurrenceId
    const job = latest.jobs.find(isOfSetup)
    if (phase === 'completed' || phase === 'cancelled' || phase === 'failed') {
      // Later, ordinary runs would have the priorities prepared all day long.
      const isFirstReview = !this.#isCompleted && !latest.existingWorkspace
      // The end of a setup job is settled by reconciling. A run from outside setup counts only
      // during the first review.
      if (job) await this.state()
      else if (isFirstReview && routineIds.some(bringsEvidence)) await this.evidenceSettled()
      return
    }
    if (!job) return
    // The state is checked again on the stored job, because it may have ended since the journey in
    // memory was looked up. An ended job must not go back to being in progress.
    const { jobs } = await this.#record.change((journey) => ({
      ...journey,
      jobs: journey.jobs.map((stored) =>
        isOfSetup(stored) && isSetupJobActive(stored)
          ? jobInProgress(stored, event, this.#record.now())
          : stored,
      ),
    }))
    // Compared with the count before this event: going from 40 to 55 reviewed emails queues
    // pending jobs, staying at 40 does not. A missing count is taken as 0.
    const reviewed = jobs.find(isOfSetup)?.progress.reviewedTotal ?? 0
    // There may be tasks in it.
    if (job.kind.startsWith('email') && reviewed > (job.progress.reviewedTotal ?? 0))
      await this.#jobs.enqueuePending()
  }

  /** Notes an import that has ended, with how much it has brought. */
  observeResult({ kind, batchId }: ImportResult, count: number) {
    // A batch is known by its id, so reporting it twice neither adds a job nor counts its items
    // again.
    return this.#record.change((journey) => {
      const { jobs, checked } = journey
      if (jobs.some(({ importBatchId }) => importBatchId === batchId)) return journey
      const now = this.#record.now()
      const planned = { kind, phase: 'current', sequence: 80, historyRange: null } as const
      const total = Math.min(count, mostImported)
      const job = {
        ...newJob(planned, now),
        importBatchId: batchId,
        state: 'completed' as const,
        progress: { completed: total, total, indeterminate: false },
      }
      // The sum has the same limit as a single import: 999,990 and 25 more give 1,000,000.
      const importedItems = Math.min(checked.importedItems + count, mostImported)
      return {
        ...journey,
        jobs: fitJobs([...jobs, job]),
        checked: { ...checked, importedItems },
      }
    })
  }

  /**
   * The store closes last, because the start and the queue may still have changes to keep, and a
   * closed store refuses them.
   */
  async close() {
    this.#start.close()
    await this.#jobs.close()
    await this.#needs.store.close()
  }

  /**
   * False until a journey has been read.
   */
  get #isCompleted() {
    return this.latest?.lifecycle === 'completed'
  }
}

/**
 * Routines whose finished runs may have brought something new to base the priorities on. One of
 * them in a run is enough.
 */
const evidenceRoutines = new Set([
  'calendar-refresh',
  'daily-briefing',
  'email-triage',
  'task-capture',
])

function bringsEvidence(routineId: string) {
  return evidenceRoutines.has(routineId)
}

/**
 * Everything but not started and paused, so ready and completed count too. That keeps resume from
 * reopening a finished setup.
 */
function isUnderWay({ lifecycle }: SetupJourney) {
  return lifecycle !== 'not-started' && lifecycle !== 'paused'
}

function conflict(message: string) {
  return new ProductError('conflict', message)
}
