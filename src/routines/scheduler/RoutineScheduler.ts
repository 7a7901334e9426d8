import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { Notices } from '../../shared/Notices.ts'
import type { AiProfiles } from '../../shared/records/aiProfiles.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent, RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { FreshnessRoutineId } from '../../shared/records/routineProgress.ts'
import type { RoutineId, RoutinePreferencePatch } from '../../shared/records/routines.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { BuiltInRoutines, routineTitle } from '../../shared/routines/BuiltInRoutines.ts'
import { isAskedFor } from '../../shared/routines/occurrenceAdmission.ts'
import type { AuthorizationChange } from '../RoutineRecovery.ts'
import { retryForUser } from '../retries/retryForUser.ts'
import { AwakeTime } from '../schedule/AwakeTime.ts'
import { nextOccurrencesByRoutine } from '../schedule/dueTimes.ts'
import { admitRequest } from './admitRequest.ts'
import { announcedProgress } from './announcedProgress.ts'
import { cancelWaitingRun, stopTurnForUser } from './cancelRun.ts'
import { changePreference } from './changePreference.ts'
import { Faults } from './Faults.ts'
import { Interruptions } from './Interruptions.ts'
import { queueView } from './queueView.ts'
import { RoutineSettings } from './RoutineSettings.ts'
import { runPass } from './runPass.ts'
import type { SchedulerNeeds } from './SchedulerNeeds.ts'
import type { Scheduling } from './Scheduling.ts'
import { WorkQueue } from './WorkQueue.ts'
import { waitingRuns } from './waitingRuns.ts'

interface SchedulerNotices {
  /** How far a run has come; the last one tells how it has ended. */
  progress(event: RoutineProgressEvent): void
  /** The user has asked for a run, and waits for it. */
  asked(): void
}

const passEveryMs = 30_000
const patienceMs = 15_000

/** Decides which routine runs when, and does what the user asks of them. */
export class RoutineScheduler {
  readonly notices = new Notices<SchedulerNotices>()
  #scheduling: Scheduling
  #ends: (() => void)[] = []
  #isPaused = true
  #isClosed = false

  constructor(needs: SchedulerNeeds) {
    const announce = (run: RoutineOccurrence) =>
      this.notices.emit('progress', announcedProgress(run))
    const turns: Scheduling['turns'] = new Map()
    this.#scheduling = {
      isReady: async () => true,
      isReadyForFirstRun: async () => false,
      ...needs,
      settings: new RoutineSettings(needs),
      queue: new WorkQueue(() => this.#pass()),
      faults: new Faults(),
      interruptions: new Interruptions({ ...needs, saved: announce }),
      awake: new AwakeTime(needs.clock),
      turns,
      announce,
      resting: new Set(),
      prunedAtMs: null,
      plannedFor: null,
      mode: 'paused',
    }
    needs.execution.onProgress((event) => {
      // Work that was stopped may go on for a while, but nobody may take it for running.
      if (turns.get(event.occurrenceId)?.isCurrent) this.notices.emit('progress', event)
    })
  }

  /** Lets routines run from now on. */
  start() {
    this.#isPaused = false
    this.#begin()
  }

  /** Stops what runs, and keeps it and whatever the user asks for until the next start. */
  async pause() {
    this.#isPaused = true
    await this.#rest('paused')
  }

  /**
   * Stops what runs and takes nothing new, since the store is being replaced. Answers how to go on as
   * before; when a run doesn't end in time, it goes on by itself.
   */
  async hold() {
    const goOn = () => {
      if (this.#isClosed) return
      this.#scheduling.mode = 'paused'
      if (!this.#isPaused) this.#begin()
    }
    try {
      await this.#rest('held')
    } catch (failure) {
      goOn()
      throw failure
    }
    return goOn
  }

  /** For good: the workspace closes. */
  close() {
    this.#isClosed = true
    return this.#rest('held')
  }

  /** For whatever may have changed what can run. Its end can't be waited for: it may need the caller. */
  requestPass() {
    this.#scheduling.queue.requestPass()
  }

  /** The user looks at the results of a routine, which may be old; of the calendar, at some days. */
  requestRefresh(routineId: FreshnessRoutineId, range?: CalendarRange) {
    const { demand, mode } = this.#scheduling
    if (!demand || mode === 'held') return
    demand.request(routineId, range)
    this.requestPass()
  }

  /** Makes the settings that are missing, so that they can be shown before anything runs. */
  async prepareSettings() {
    await this.#scheduling.settings.ensure()
  }

  /** Queues a run, or answers the one that does the same already. */
  async enqueue(request: RoutineRequest) {
    const { recovery, workspaceId } = this.#scheduling
    const admit = async () => {
      const run = await admitRequest(this.#scheduling, request)
      const { providerId } = run.requestedProfile ?? {}
      if (isAskedFor(run) && providerId) await recovery.lookAgain(workspaceId, { providerId })
      return run
    }
    return this.#tellAsked(await this.#request(admit))
  }

  runNow(routineId: RoutineId, targetIds: string[] = [], rebuild = false) {
    return this.enqueue({
      routineId,
      targetIds,
      rebuild,
      origin: 'manual',
      setup: null,
      historyRange: null,
    })
  }

  async retry(occurrenceId: string, stepId?: string) {
    const retry = () => retryForUser(this.#scheduling, occurrenceId, stepId)
    return this.#tellAsked(await this.#request(retry))
  }

  /** Answers whether there was anything to stop. */
  async cancel(occurrenceId: string) {
    const stopTurn = () => stopTurnForUser(this.#scheduling, occurrenceId)
    if (await stopTurn()) return true
    // It may be just beginning.
    return this.#request(
      async () => (await stopTurn()) || cancelWaitingRun(this.#scheduling, occurrenceId),
    )
  }

  /** The user pauses the set-up: its runs are stopped now, and go on from there later. */
  async pauseSetup(journeyId: string) {
    const stopTurns = async () => {
      for (const turn of this.#scheduling.turns.values()) {
        if (turn.occurrence.setup?.journeyId === journeyId) turn.stop('setup-paused')
      }
    }
    await stopTurns()
    // One may be just beginning.
    await this.#request(stopTurns)
  }

  preferences() {
    return this.#scheduling.settings.read()
  }

  updatePreference(routineId: RoutineId, patch: RoutinePreferencePatch) {
    return this.#request(() => changePreference(this.#scheduling, routineId, { patch }))
  }

  async aiProfiles(): Promise<AiProfiles['routines']> {
    const preferences = await this.preferences()
    return BuiltInRoutines.map(({ id }) => ({
      routineId: id,
      title: routineTitle(id),
      profile: preferences.find(({ routineId }) => routineId === id)?.runProfile ?? null,
    }))
  }

  async setAiProfile(routineId: RoutineId, runProfile: RunProfile | null) {
    await this.updatePreference(routineId, { runProfile })
  }

  /** For a routine without an AI profile of its own, once the default is another AI. */
  async followNewDefault(routineId: RoutineId) {
    const change = { patch: {}, hasNewDefault: true }
    await this.#request(() => changePreference(this.#scheduling, routineId, change))
  }

  /** When each routine is due next. */
  async nextOccurrences() {
    const { clock, timeZone } = this.#scheduling
    const preferences = await this.preferences()
    return nextOccurrencesByRoutine(BuiltInRoutines, preferences, timeZone(), clock.now())
  }

  async queue() {
    const { workspaceId, store, turns, clock, policy, setup } = this.#scheduling
    const active = await store.activeOccurrences(workspaceId)
    const running = active.filter((run) => run.state === 'running' || turns.has(run.occurrenceId))
    const waiting = waitingRuns(active, this.#scheduling)
    return queueView({ running, waiting, policy: await policy(), setup, now: clock.now() })
  }

  /** Takes all runs but those under way out of what the user sees and what is retried. */
  resetTracking() {
    return this.#request(async () => {
      const { workspaceId, store, clock, turns, settings } = this.#scheduling
      await settings.ensure()
      return store.resetTracking(workspaceId, clock.now().toISOString(), [...turns.keys()])
    })
  }

  /** The user has changed an account or what may be done with it. */
  authorizationChanged(change: AuthorizationChange) {
    const { recovery, workspaceId, queue } = this.#scheduling
    this.#request(() => recovery.authorizationChanged(workspaceId, change))
      .catch((failure) => diagnostics.capture('routine.failed', failure))
      .finally(() => queue.requestPass())
  }

  #begin() {
    const { activity, awake, queue, mode, metrics, demand, resting } = this.#scheduling
    // What holds it lets it go on later.
    if (mode !== 'paused') return
    this.#scheduling.mode = 'working'
    metrics?.reset()
    this.#ends.push(
      activity.onResume(() => {
        awake.resumed()
        // The sleep has used up the time of whatever was under way.
        resting.clear()
        metrics?.reset()
        demand?.resetActivity()
        queue.requestPass()
      }),
    )
    this.#passRegularly()
    queue.requestPass()
  }

  #tellAsked(run: RoutineOccurrence) {
    if (isAskedFor(run)) this.notices.emit('asked')
    return run
  }

  #request<Result>(work: () => Promise<Result>) {
    return this.#scheduling.queue.request(work)
  }

  async #pass() {
    try {
      await runPass(this.#scheduling)
    } catch (failure) {
      diagnostics.capture('routine.failed', failure, { stage: 'storage' })
    }
  }

  #passRegularly() {
    const { clock, resting, queue } = this.#scheduling
    const stop = clock.after(passEveryMs, () => {
      this.#ends = this.#ends.filter((end) => end !== stop)
      resting.clear()
      queue.requestPass()
      this.#passRegularly()
    })
    this.#ends.push(stop)
  }

  async #rest(mode: 'paused' | 'held') {
    const { turns, queue, clock, metrics, demand } = this.#scheduling
    metrics?.reset()
    demand?.resetActivity()
    // A pause during a restore must not let anything in.
    if (this.#scheduling.mode !== 'held') this.#scheduling.mode = mode
    for (const end of this.#ends.splice(0)) end()
    for (const turn of turns.values()) turn.stop('scheduler-stopped')
    let stopWaiting = () => {}
    const tired = new Promise<never>((_, reject) => {
      const message = 'A routine is still finishing its checkpoint.'
      stopWaiting = clock.after(patienceMs, () => reject(new ProductError('conflict', message)))
    })
    const endings = [...turns.values()].map(({ ended }) => ended)
    try {
      await Promise.race([Promise.all(endings).then(() => queue.idle()), tired])
    } finally {
      stopWaiting()
    }
  }
}
