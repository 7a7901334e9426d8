/*
 * Turns a request to start into a stored start request, and works through it in the background:
 * sources are prepared, jobs planned and enqueued, and then the request is removed. The stored
 * request, not memory, tells what remains to be done, so `resume` can pick it up later.
 * `#preparation` keeps a second run from beginning beside the first. Steps that wait check
 * afterwards whether the start is still wanted, by its id, the pause and `#isClosed`; a start
 * given up in this way ends without a problem being stored.
 */
import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { classifyFailure } from '../../shared/errors/classifyFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import type {
  SetupJob,
  SetupJourney,
  SetupStartPhase,
  SetupStartRequest,
} from '../../shared/records/setupJourney.ts'
import { planSetupJobs } from '../../shared/setup/planSetupJobs.ts'
import type { ReportStartPhase, SetupNeeds } from '../SetupNeeds.ts'
import type { JourneyRecord } from './JourneyRecord.ts'
import type { SetupJobQueue } from './SetupJobQueue.ts'
import { newJob } from './setupJobRecords.ts'

/** "Get started": checks the AI, begins with the sources, and plans the work. It survives a quit. */
export class LearningStart {
  #needs: SetupNeeds
  #record: JourneyRecord
  #jobs: SetupJobQueue
  /** Hears of the end of each preparation: a pause may wait for it. */
  #ended: () => Promise<unknown>
  #preparation: Promise<void> | null = null
  /** Asked for once more while one is being prepared. */
  #isAskedAgain = false
  #isClosed = false

  constructor(
    needs: SetupNeeds,
    record: JourneyRecord,
    jobs: SetupJobQueue,
    ended: () => Promise<unknown>,
  ) {
    this.#ended = ended
    this.#needs = needs
    this.#record = record
    this.#jobs = jobs
  }

  get isUnderWay() {
    return this.#preparation !== null
  }

  async request({ background = false } = {}) {
    if (!this.#needs.routines()) {
      const message = 'Routines are waiting for local storage. Your workspace is still available.'
      throw new ProductError('runtime-unavailable', message)
    }
    if ((await this.#record.read()).reviewPausedAt) {
      const message = 'Resume the paused review to continue from saved progress.'
      throw new ProductError('conflict', message)
    }
    // A start in progress keeps its id and phase, so asking twice doesn't begin it again. The
    // caller gets the stored journey without waiting for the preparation.
    const journey = await this.#record.change((stored) =>
      isStarting(stored) ? stored : requestedStart(stored, this.#record.now(), background),
    )
    // The preparation under way may already be past reading the request, or about to fail. One
    // more look at the record afterwards makes sure that this request is taken up; if nothing is
    // left, that look ends at once.
    if (this.#preparation) this.#isAskedAgain = true
    else this.resume()
    return journey
  }

  /** Takes up a start that a quit or a pause has interrupted. */
  resume() {
    if (this.#isClosed || this.#preparation || !this.#needs.routines()) return
    this.#preparation = this.#prepare()
      .catch(tellFailure)
      .then(() => {
        // Must be cleared before `resume` is called below, which would otherwise return without
        // doing anything.
        this.#preparation = null
        if (this.#isClosed) return
        const isAskedAgain = this.#isAskedAgain
        this.#isAskedAgain = false
        if (isAskedAgain) this.resume()
        else this.#ended().catch(tellFailure)
      })
  }

  close() {
    this.#isClosed = true
  }

  async #prepare() {
    const { startRequest: request, reviewPausedAt } = await this.#record.read()
    // No request, a pause or a failed start leaves nothing to do. A failed one waits until
    // `request` puts it back to `queued`.
    if (this.#isClosed || reviewPausedAt || !request || request.phase === 'needs-attention') return
    // Bound to the id read here, so a late report can't move a start that has taken its place.
    const report: ReportStartPhase = (phase) => this.#report(request.id, phase)
    try {
      await this.#needs.prepareLearning(report)
      await report('queueing-review')
      await this.#plan(request.id)
      await this.#jobs.enqueuePending()
      // Removed last: if the app quits after the jobs are planned, the request is still there, and
      // the next run skips planning because of `jobsPlanned` and goes on to enqueuing. Closing
      // leaves the request in place for the same reason.
      if (!this.#isClosed) await this.#changeRequest(request.id, () => null)
    } catch (failure) {
      await this.#tellFailure(request.id, failure)
    }
  }

  async #report(id: string, phase: SetupStartPhase) {
    if (this.#isClosed) throw new ProductError('cancelled', 'Workspace closed.')
    // During a pause the phase stays as it was. The errors below then stop whoever is reporting,
    // and `#tellFailure` stores nothing for them.
    const { startRequest, reviewPausedAt } = await this.#changeRequest(id, (request, journey) =>
      journey.reviewPausedAt ? request : { ...request, phase, problem: null },
    )
    if (reviewPausedAt) throw new ProductError('cancelled', 'Setup review paused.')
    if (startRequest?.id !== id) throw new ProductError('cancelled', 'Preparation was replaced.')
  }

  async #plan(id: string) {
    const { startRequest } = await this.#record.read()
    // Planning a second time could replace jobs that are already queued.
    if (startRequest?.id === id && startRequest.jobsPlanned) return
    const resources = await this.#needs.resources()
    await this.#record.change((journey) => {
      const request = journey.startRequest
      // The resources were awaited above, so the start may have been stopped or replaced since.
      // Throwing inside the change keeps the plan from being stored.
      if (this.#isClosed || request?.id !== id)
        throw new ProductError('cancelled', 'Preparation was stopped.')
      const now = this.#record.now()
      // An anchor that is already there stays, so that the history ranges are planned from the
      // same moment as before.
      const anchor = journey.initialAnchor ?? now
      const plan = planSetupJobs({
        anchor,
        resources,
        days: journey.historyWindowDays,
        timeZone: this.#needs.timezone(),
      })
      return {
        ...journey,
        lifecycle: journey.lifecycle === 'completed' ? 'completed' : 'active',
        currentStep: 'working-picture',
        initialAnchor: anchor,
        preparationDeadline: null,
        partialCoverageAccepted: false,
        handoff: null,
        checked: { ...journey.checked, accountCount: Math.min(resources.accountCount, 10) },
        startRequest: { ...request, jobsPlanned: true },
        jobs: plan.map((planned) => {
          // Looked up by kind: a job is kept with its progress if it isn't due and covers the same
          // range. A completed job of another kind than `working-picture` stays, while a cancelled
          // one or one with a changed range is made anew. Kinds missing from the plan drop out.
          const known = journey.jobs.find(({ kind }) => kind === planned.kind)
          const isCurrent =
            known && !isDue(known) && isSameJson(known.historyRange, planned.historyRange)
          return isCurrent ? known : newJob(planned, now)
        }),
        recentStatus: 'queued',
      }
    })
  }

  async #tellFailure(id: string, failure: unknown) {
    const { startRequest, reviewPausedAt } = await this.#record.read()
    // A closed workspace, a pause or a newer start is no failure to show to the user.
    if (this.#isClosed || reviewPausedAt || startRequest?.id !== id) return
    // Taken from the stored phase, which is the last one reported, and read before it is
    // overwritten with `needs-attention`.
    const stage = stageOf(startRequest.phase)
    diagnostics.capture('setup.failed', failure, { stage })
    const problem = problemOf(failure, stage)
    await this.#record.change((journey) =>
      journey.startRequest?.id === id
        ? {
            ...journey,
            recentStatus: 'needs-attention',
            startRequest: { ...journey.startRequest, phase: 'needs-attention', problem },
          }
        : journey,
    )
  }

  #changeRequest(
    id: string,
    change: (request: SetupStartRequest, journey: SetupJourney) => SetupStartRequest | null,
  ) {
    return this.#record.change((journey) =>
      journey.startRequest?.id === id
        ? { ...journey, startRequest: change(journey.startRequest, journey) }
        : journey,
    )
  }
}

function isStarting({ startRequest }: SetupJourney) {
  return startRequest !== null && startRequest.phase !== 'needs-attention'
}

function requestedStart(journey: SetupJourney, now: string, background: boolean): SetupJourney {
  // Having a run decides what a retry keeps. Without one, the anchor is set to now and the jobs
  // are planned again; with one, the anchor and a finished plan stay.
  const hasRun = journey.jobs.some(({ routineOccurrenceId }) => routineOccurrenceId)
  // A failed request is used again under its own id. `jobsPlanned` is taken out so that it returns
  // only where a run exists.
  const { jobsPlanned, ...request } = journey.startRequest ?? { id: randomUUID() }
  return {
    ...journey,
    lifecycle: background ? journey.lifecycle : 'active',
    currentStep: 'working-picture',
    // Who comes back days after a start that failed must not get the meetings of that day.
    initialAnchor: hasRun ? (journey.initialAnchor ?? now) : now,
    dismissedAt: background ? (journey.dismissedAt ?? now) : null,
    startRequest: {
      ...request,
      phase: 'queued',
      problem: null,
      ...(hasRun && jobsPlanned && { jobsPlanned }),
    },
    handoff: null,
    recentStatus: 'queued',
  }
}

/** Has to run again at a new start. */
function isDue({ kind, state }: SetupJob) {
  // Other kinds that are completed stay done; the working picture is prepared again at a new
  // start.
  return (
    state === 'cancelled' ||
    state === 'needs-attention' ||
    (kind === 'working-picture' && state === 'completed')
  )
}

function tellFailure(failure: unknown) {
  diagnostics.capture('setup.failed', failure, { stage: 'storage' })
}

type Stage = 'runtime' | 'discovery' | 'storage'

function stageOf(phase: SetupStartPhase): Stage {
  if (phase === 'checking-runtime') return 'runtime'
  // All remaining phases, such as `queued` and `queueing-review`, count as storage.
  return phase === 'starting-sources' ? 'discovery' : 'storage'
}

function problemOf(failure: unknown, stage: Stage): RoutineProblem {
  // Looked at first, because a check of the AI that takes too long should offer a retry and not
  // the AI settings.
  const isTimeout = classifyFailure(failure, 'runtime').code === 'timeout'
  // Only the message of a `ProductError` is shown, cut to 500 characters; other errors get the
  // general sentence below.
  const summary = failure instanceof ProductError ? failure.message.slice(0, 500) : null
  // The same error code while sources are starting gives `interrupted` instead, as the stage has
  // to be `runtime` too.
  const lacksAi =
    stage === 'runtime' &&
    !isTimeout &&
    failure instanceof ProductError &&
    failure.code === 'runtime-unavailable'
  if (lacksAi)
    return {
      code: 'ai-unavailable',
      summary: failure.message.slice(0, 500),
      resolution: 'Check your AI connection, then retry preparation. Your selections are saved.',
      action: 'ai-settings',
    }
  return {
    code: isTimeout ? 'timeout' : 'interrupted',
    summary: summary ?? 'Preparation could not finish starting.',
    resolution: 'Retry preparation to continue from your saved selections and queued work.',
    action: 'retry',
  }
}
