/*
 * Keeps one status for a storage resource and decides when to test it again. `ensure` answers from
 * that status or starts a check, which callers share while it runs. A check reopens the resource
 * if the last one failed, then initializes it. Failures come from checks or through `invalidate`,
 * and both take the same path, which sets the reason and the next time to check. Damage gets no
 * such time, so that only a forced check or `forgetDamage` leads out of it.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { EvidenceUnavailableError, WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type {
  RoutineStorageReason,
  RoutineStorageStatus,
} from '../../shared/records/routineStorage.ts'
import { isStillWaiting, storageDelay } from '../../shared/recoveryDelays.ts'
import { routineStorageProblem } from '../../shared/routines/routineStorageProblem.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import { storageError } from './storeError.ts'

interface Needs {
  /** Spreads the checks of several gates and computers. */
  identity: string
  clock: SystemClock
  /** Comes before `initialize` when the last check failed. */
  reopen(signal: AbortSignal): Promise<unknown>
  initialize(signal: AbortSignal): Promise<unknown>
  changed(status: RoutineStorageStatus): void
}

/**
 * Covers a whole check, reopening and initializing together.
 */
const checkLimitMs = 60_000

/** Knows whether routine storage may be used, and checks again at growing intervals. */
export class RoutineStorageGate {
  #needs: Needs
  #status: RoutineStorageStatus = {
    revision: 0,
    state: 'recovering',
    reason: null,
    problem: null,
    nextCheckAt: null,
  }
  /**
   * Failures in a row. They set the length of the next wait and whether a check must reopen first.
   */
  #failures = 0
  #failure: Error | undefined
  #check: { stop: AbortController; isReady: Promise<boolean> } | undefined
  #isClosed = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  read(): RoutineStorageStatus {
    return { ...this.#status }
  }

  /** Somebody who used the storage has found it unusable. */
  invalidate(failure: unknown) {
    const { state, reason } = this.#status
    // A running check will give a newer answer than this failure, and damage must not be replaced
    // by a milder reason.
    if (this.#isClosed || this.#check || reason === 'integrity') return
    if (saysNothingOfStorage(failure)) return
    // While the gate is shut, the same reason again changes nothing. Otherwise each report would
    // count as a failure and push the next check further away.
    if (state === 'ready' || reasonOf(failure) !== reason) this.#fail(failure)
  }

  /** Whether it is ready. Checks when that is due, or when the user asks (`force`). */
  async ensure(force = false): Promise<boolean> {
    if (this.#isClosed) throw stopped()
    if (this.#check) return this.#check.isReady
    if (this.#status.state === 'ready') return true
    // Without a recorded failure, at the start or after `forgetDamage`, a check runs at once.
    if (!force && this.#failure && !this.#isCheckDue()) return false
    const stop = new AbortController()
    // The `finally` callback runs after the present code has ended, so it can't clear `#check`
    // before it is set below.
    const isReady = this.#runCheck(stop).finally(() => {
      this.#check = undefined
    })
    this.#check = { stop, isReady }
    return isReady
  }

  /** Resolves when it is ready, else fails with what is wrong. */
  async require() {
    if (!(await this.ensure())) throw this.#failure ?? storageError('storage-unavailable')
  }

  /** What was damaged has been replaced: the next check decides anew. */
  forgetDamage() {
    // With no failures counted, the next check initializes without reopening first.
    this.#failures = 0
    this.#failure = undefined
    this.#change({ state: 'recovering', reason: null, problem: null, nextCheckAt: null })
  }

  close() {
    this.#isClosed = true
    this.#check?.stop.abort(stopped())
  }

  #isCheckDue() {
    const { nextCheckAt } = this.#status
    // No time means damage, for which a check never falls due.
    return nextCheckAt !== null && !isStillWaiting(nextCheckAt, this.#needs.clock.now())
  }

  async #runCheck(stop: AbortController) {
    const { clock } = this.#needs
    const giveUp = () => stop.abort(storageError('storage-unavailable'))
    const cancelTimer = clock.after(checkLimitMs, giveUp)
    try {
      // An abort ends the wait even if `#open` never settles, so a hanging check can't hold its
      // callers.
      await whileWanted(this.#open(stop.signal), stop.signal)
      this.#failures = 0
      this.#failure = undefined
      this.#change({ state: 'ready', reason: null, problem: null, nextCheckAt: null })
      return true
    } catch (failure) {
      // After closing, the aborted check just answers false, and no further status is sent.
      if (!this.#isClosed) this.#fail(failure)
      return false
    } finally {
      cancelTimer()
    }
  }

  async #open(signal: AbortSignal) {
    if (this.#failures > 0) await this.#needs.reopen(signal)
    // Work that ends after the abort must not lead on to initializing, nor count as a success
    // below.
    signal.throwIfAborted()
    await this.#needs.initialize(signal)
    signal.throwIfAborted()
  }

  #fail(failure: unknown) {
    diagnostics.capture('routine.failed', failure, { stage: 'storage' })
    const { identity, clock } = this.#needs
    // Damage isn't gone because something else fails as well.
    const reason = this.#status.reason === 'integrity' ? 'integrity' : reasonOf(failure)
    this.#failures++
    this.#failure =
      reason === 'integrity'
        ? new ProductError('uncertain-outcome', 'Routine storage needs integrity recovery.')
        : storageError(reason)
    // The failure is already counted here, so the first one uses count 1. If the wait is 15
    // minutes, a failure at 08:00 sets the next check to 08:15.
    const nextCheckMs = clock.now().getTime() + storageDelay(identity, this.#failures)
    this.#change({
      state: reason === 'integrity' || reason === 'storage-full' ? 'blocked' : 'recovering',
      reason,
      problem: routineStorageProblem(reason),
      nextCheckAt: reason === 'integrity' ? null : new Date(nextCheckMs).toISOString(),
    })
  }

  #change(status: Omit<RoutineStorageStatus, 'revision'>) {
    // Callers pass every field but the revision, so nothing of the old status is left. The new one
    // is in place before listeners are told.
    this.#status = { revision: this.#status.revision + 1, ...status }
    this.#needs.changed(this.read())
  }
}

function reasonOf(failure: unknown): RoutineStorageReason {
  if (failure instanceof WorkspaceSaveError || failure instanceof EvidenceUnavailableError) {
    return failure.reason
  }
  // An error of an unknown kind counts as damage, so that routines stop rather than run on a store
  // in doubt.
  return saysNothingOfStorage(failure) ? 'storage-busy' : 'integrity'
}

/** What was changed or given up meanwhile can simply be tried again. */
function saysNothingOfStorage(failure: unknown) {
  return (
    failure instanceof ProductError && (failure.code === 'cancelled' || failure.code === 'conflict')
  )
}

function stopped() {
  return new ProductError('cancelled', 'Routine storage has stopped.')
}
