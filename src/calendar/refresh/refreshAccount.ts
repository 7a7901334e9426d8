/*
 * Brings the stored copy of one account up to date and tells how that went. A hook may first defer
 * the account; then a recent read of the same operation is reused, a known hold fails the account
 * early, or a new scan is made and saved. `AccountRead` keeps what the last part learns on its
 * way, so that its `fail` knows which stage broke and whether a note may be written. Failed reads
 * become outcomes, while cancellation and a lost turn are thrown.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { type CalendarAccount, overlapsRange } from '../../shared/records/calendar.ts'
import type { DiagnosticFields } from '../../shared/records/diagnosticFields.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import type { CalendarScanResult } from '../sources/CalendarSource.ts'
import { calendarProvider } from '../sources/calendarProvider.ts'
import { applyCalendarScan } from '../state/applyCalendarScan.ts'
import { calendarCollectionCurrent } from '../state/calendarCollection.ts'
import { calendarIssues } from '../state/calendarIssues.ts'
import { assertCurrent, throwIfCancelled } from './assertCurrent.ts'
import type { CalendarAccountFailure, CalendarRefreshResult } from './CalendarRefresh.ts'
import { failureOfError, failureOfScan } from './calendarFailure.ts'
import { isListed, type RefreshContext } from './RefreshContext.ts'
import { scanAccount } from './scanAccount.ts'

export interface AccountOutcome
  extends Partial<Pick<CalendarRefreshResult, 'effectiveProfile' | 'fallbackReason'>> {
  account: CalendarAccount
  /**
   * `remaining` means that a scan was saved but has more to fetch, `deferred` that the hook held
   * the account back before any read.
   */
  status: 'completed' | 'failed' | 'remaining' | 'deferred'
  /** How many events were read; missing when the account gave no answer. */
  events?: number
  /**
   * For a reused read, the time of that read and not of this run. A deferred account has none.
   */
  observedAt?: string
  /**
   * Can hold two entries: the failed read, and the failed attempt to note it in the store.
   */
  failures?: CalendarAccountFailure[]
  /** Why it is deferred. */
  problem?: RoutineProblem
}

const accountMs = 4 * AgentRunBudgets.read.timeoutMs
const proofHoldsMs = 60 * 60_000

/** Brings the copy of one account up to date. Fails only when the whole refresh must end. */
export async function refreshAccount(
  context: RefreshContext,
  listed: CalendarAccount,
): Promise<AccountOutcome> {
  const { request, clock, heldOff } = context
  const { execution, runProfile, signal } = request
  const failEarly = (failure: CalendarAccountFailure): AccountOutcome => ({
    account: listed,
    status: 'failed',
    failures: [failure],
    observedAt: clock.now().toISOString(),
  })
  const { accountId } = listed
  try {
    const problem = await execution.dependencies?.beforeRead({ accountId, resource: 'calendar' })
    // Checked before the hook's answer is used, since the turn may have been lost while waiting
    // for it.
    await assertCurrent(request)
    if (problem) return { account: listed, status: 'deferred', problem }
  } catch (error) {
    // The provider wants to be left alone, which is no reason to leave out the other accounts.
    if (!extractRetryNotBefore(error)) throw error
    return failEarly(failureOfError(listed, error, 'read'))
  }
  const known = await findProven(context, listed)
  // Looked up only when there is nothing to reuse; a proven read is used despite a hold.
  const early = known ? undefined : heldOff.find(listed, runProfile)
  if (early) return failEarly(early)

  const read = new AccountRead(context, listed)
  const outcome = await (known ? read.reuse(known) : read.refresh()).catch(async (error) => {
    throwIfCancelled(signal)
    // Whoever has taken over the work records what becomes of it.
    await assertCurrent(request)
    return read.fail(error)
  })
  // Accounts refreshed side by side share `heldOff`, so one that has not yet made its own look-up
  // can still profit from this note.
  heldOff.note(listed, runProfile, outcome.failures ?? [])
  return outcome
}

/** What the same work has read within the last hour, if it still stands. */
async function findProven(
  { store, clock, request, ...context }: RefreshContext,
  account: CalendarAccount,
) {
  // Without an operation there is nothing to match an earlier read against, and the account is
  // scanned anew.
  const { collectionOperation: operation, runProfile: profile } = request
  const state = operation && (await store.read()).accounts[account.identityKey]
  if (!state) return undefined
  const { range, timezone } = context
  for (const coverage of state.coverage) {
    const ageMs = clock.now().getTime() - Date.parse(coverage.refreshedAt)
    // A read from 09:00 holds until just before 10:00. A time in the future gives a negative age
    // and is not accepted.
    const isRecent = ageMs >= 0 && ageMs < proofHoldsMs
    const asked = { operation, account, range, timezone, profile }
    if (isRecent && (await calendarCollectionCurrent(state, coverage, asked))) {
      // The copy may hold events outside the range asked for, which would else be counted too.
      return { coverage, events: state.events.filter(overlapsRange(range, timezone)) }
    }
  }
  return undefined
}

type Proven = NonNullable<Awaited<ReturnType<typeof findProven>>>

/**
 * Serves for a single read: neither flag is ever reset.
 */
class AccountRead {
  #context: RefreshContext
  /**
   * Starts as the listed account. The scan may replace it, and saving, failure notes and
   * diagnostics then go by the newer one.
   */
  #account: CalendarAccount
  /**
   * Set just before the save, so that errors from then on are told as `storage`.
   */
  #isStoring = false
  /** The account is gone, so that nothing is to be written under its name. */
  #isGone = false

  constructor(context: RefreshContext, account: CalendarAccount) {
    this.#context = context
    this.#account = account
  }

  async reuse({ coverage, events }: Proven): Promise<AccountOutcome> {
    // Access may have been withdrawn since the stored read, so this is checked although nothing is
    // scanned.
    await this.#assertListed()
    const { effectiveProfile = null, fallbackReason = null } = coverage.collection ?? {}
    return {
      account: this.#account,
      status: 'completed',
      observedAt: coverage.refreshedAt,
      events: events.length,
      effectiveProfile,
      fallbackReason,
    }
  }

  async refresh(): Promise<AccountOutcome> {
    const { store, clock, range, timezone, request } = this.#context
    const { runProfile: profile, collectionOperation: operation } = request
    const result = await this.#scan()
    // Taken only after the scan, which may have replaced it; otherwise the result would be saved
    // under the former identity key.
    const account = this.#account
    const refreshedAt = clock.now().toISOString()
    this.#isStoring = true
    await store.updateAccount(
      account.identityKey,
      (state) =>
        applyCalendarScan(state, {
          account,
          result,
          range,
          timezone,
          refreshedAt,
          profile,
          ...(operation && { operation }),
        }),
      () => assertCurrent(request),
    )
    const { complete, continuation, failure, effectiveProfile, fallbackReason } = result
    const outcome = {
      account,
      events: result.events.length,
      observedAt: refreshedAt,
      ...(effectiveProfile && { effectiveProfile }),
      ...(fallbackReason !== undefined && { fallbackReason }),
    }
    // By now the result is saved, finished or not. `continuation` is tested first, so a scan with
    // more to fetch is not called completed.
    if (continuation) return { ...outcome, status: 'remaining' }
    if (complete) return { ...outcome, status: 'completed' }
    diagnostics.emit('calendar.refresh-issue', {
      ...this.#issueFields({ stage: 'scan', failureCode: failure?.code ?? 'incomplete' }),
      count: result.events.length,
    })
    return { ...outcome, status: 'failed', failures: [failureOfScan(account, failure)] }
  }

  /** Tells why the read has failed, also to whoever looks at the calendar. */
  async fail(error: unknown): Promise<AccountOutcome> {
    const { clock, store, request } = this.#context
    const account = this.#account
    const { accountId, connectorId, identityKey } = account
    const observedAt = clock.now().toISOString()
    const failures = [failureOfError(account, error, this.#isStoring ? 'storage' : 'read')]
    if (!this.#isGone) this.#record(error)
    // After a storage error no note is tried, as it would go to the same store.
    if (!this.#isGone && !this.#isStoring) {
      const isBlocked = error instanceof ProductError && error.code === 'policy-blocked'
      const issue = isBlocked ? calendarIssues.blocked : calendarIssues.failed
      try {
        // Spreading `state` keeps the events and coverage of earlier reads; the failure adds only
        // its issue and the time of the attempt.
        await store.updateAccount(
          identityKey,
          (state) => ({ ...state, accountId, connectorId, issue, lastAttemptAt: observedAt }),
          () => assertCurrent(request),
        )
      } catch (refusal) {
        // The write may have failed because the run is over. That has to be thrown, not reported
        // as a storage failure.
        throwIfCancelled(request.signal)
        await assertCurrent(request)
        this.#isStoring = true
        this.#record(refusal)
        failures.push(failureOfError(account, refusal, 'storage'))
      }
    }
    return { account, status: 'failed', observedAt, failures }
  }

  async #scan(): Promise<CalendarScanResult> {
    const { request } = this.#context
    const { now, deadlineAt, retries, recoveryStrategy } = request.execution
    const timeoutMs = remainingTime(accountMs, request.execution)
    // The scan gets the nearer of two deadlines: if `accountMs` were eight minutes, a run with
    // five left would allow five, and one with twenty left eight.
    const execution = {
      now,
      retries,
      deadlineAt: Math.min(deadlineAt, now().getTime() + accountMs),
      ...(recoveryStrategy && { recoveryStrategy }),
    }
    return runRoutineStage({
      stage: 'read',
      failureLog: 'caller',
      signal: request.signal,
      timeoutMs,
      // The scan is given the signal of this stage, not the one of the request.
      work: async (signal) => {
        const result = await scanAccount(this.#context, this.#account, {
          signal,
          execution,
          // Stored as soon as it is known, so that a scan failing later is still noted under the
          // newer account.
          onAccount: (account) => {
            this.#account = account
          },
        })
        // Access may end while the scan runs. Throwing here keeps its result from being saved.
        await this.#assertListed()
        return result
      },
    })
  }

  async #assertListed() {
    if (await isListed(this.#context, this.#account)) return
    // Set before the throw: `fail` then neither logs the loss a second time nor writes to the
    // store.
    this.#isGone = true
    diagnostics.emit(
      'calendar.refresh-issue',
      this.#issueFields({ stage: 'authentication', failureCode: 'permission' }),
    )
    throw new ProductError('policy-blocked', 'Calendar account access changed.')
  }

  #record(error: unknown) {
    // A timeout is logged by its code alone; other errors are captured together with the error
    // itself.
    if (error instanceof RoutineStageError && error.failureCode === 'timeout') {
      const fields = this.#issueFields({ stage: 'read', failureCode: 'timeout' })
      diagnostics.emit('calendar.refresh-issue', fields)
      return
    }
    const stage = this.#isStoring ? 'storage' : 'scan'
    diagnostics.capture('calendar.refresh-issue', error, this.#issueFields({ stage }))
  }

  #issueFields(fields: DiagnosticFields): DiagnosticFields {
    const provider = calendarProvider(this.#account)
    return { resource: 'calendar', outcome: 'partial', provider, ...fields }
  }
}
