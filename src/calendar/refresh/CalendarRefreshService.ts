/*
 * Answers questions from a stored copy of the calendars and refreshes that copy, one refresh at a
 * time. query and refreshEvidence read the store and the account list side by side and change
 * neither. refresh settles the range and timezone, shares or waits out the refresh under way, and
 * leaves the reading to performRefresh. The held-off accounts live as long as the service, so a
 * time that an account has named counts across refreshes.
 */
import type { SourceRefreshEvidence } from '../../routines/demand/Demand.ts'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type CalendarAccount,
  type CalendarRange,
  type CalendarSnapshot,
  calendarRangeSchema,
  localDateOfInstant,
  monthGridRange,
} from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { CalendarSource } from '../sources/CalendarSource.ts'
import type { CalendarStateStore } from '../state/CalendarStateStore.ts'
import type { CalendarRefreshRequest, CalendarRefreshResult } from './CalendarRefresh.ts'
import { calendarAccountTarget } from './calendarTarget.ts'
import { HeldOffAccounts } from './HeldOffAccounts.ts'
import { performRefresh } from './performRefresh.ts'
import { containsRange, queryCalendar } from './queryCalendar.ts'
import type { RefreshContext } from './RefreshContext.ts'

interface Needs {
  store: CalendarStateStore
  source: CalendarSource
  timezone(): string
  clock: Pick<SystemClock, 'now'>
  /** After every refresh that has reached its end. */
  changed(): void
}

interface QueryOptions {
  /** With its AI's calendars; otherwise those of the selected one. */
  runProfile?: RunProfile
  /** Days that are over don't become stale. */
  historical?: boolean
}

/**
 * What a later caller must match to share the answer. The signal and the guard stand beside the
 * scope because JSON could not tell two of them apart.
 */
interface PendingRefresh extends Pick<CalendarRefreshRequest, 'signal'> {
  scope: string
  commitGuard: NonNullable<CalendarRefreshRequest['execution']>['commitGuard']
  ended: Promise<CalendarRefreshResult>
}

/** Owns the copy of the user's calendars: answers what is in it, and brings it up to date. */
export class CalendarRefreshService {
  #needs: Needs
  #heldOff: HeldOffAccounts
  #pending: PendingRefresh | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#heldOff = new HeldOffAccounts(needs.clock)
  }

  /** That of the workspace, now. */
  get timezone() {
    return this.#needs.timezone()
  }

  /** The six weeks that show this month. */
  get defaultRange() {
    const { clock } = this.#needs
    // The local date decides the month: at 2030-05-01T02:00Z a workspace five hours behind UTC is
    // still on 30 April and gets the weeks of April.
    return monthGridRange(localDateOfInstant(clock.now().toISOString(), this.timezone))
  }

  async query(
    given: CalendarRange,
    { runProfile, historical }: QueryOptions = {},
  ): Promise<CalendarSnapshot> {
    const range = calendarRangeSchema.parse(given)
    const { store, source, clock } = this.#needs
    const [state, accounts] = await Promise.all([store.read(), source.accounts(runProfile)])
    const question = { range, timezone: this.timezone, now: clock.now(), historical }
    return queryCalendar(state, accounts, question)
  }

  /** How old the copy of each account is; problems count for nothing here. */
  async refreshEvidence(runProfile: RunProfile, given: CalendarRange = this.defaultRange) {
    const range = calendarRangeSchema.parse(given)
    const { store, source, timezone } = this.#needs
    const [{ accounts: states }, accounts] = await Promise.all([
      store.read(),
      source.accounts(runProfile),
    ])
    const evidenceOf = ({ accountId, identityKey }: CalendarAccount): SourceRefreshEvidence => {
      // Only complete coverage in the present timezone that contains the whole range counts. An
      // account without any gets an observedAt of null.
      const observed = (states[identityKey]?.coverage ?? [])
        .filter((entry) => entry.complete && entry.timezone === timezone())
        .filter((entry) => containsRange(entry.range, range))
        .map(({ refreshedAt }) => refreshedAt)
      // The key is the same hash that accountKeys are compared with. The newest time is found by
      // sorting text, which needs all times in one ISO format.
      return {
        key: sha256Hex(accountId),
        identityRevision: sha256Hex(identityKey),
        targetId: calendarAccountTarget(range, accountId),
        observedAt: observed.sort().at(-1) ?? null,
        recoveryTargetIds: [],
      }
    }
    return { range, accounts: accounts.map(evidenceOf) }
  }

  /** One at a time. Who asks for the same in the name of the same work gets the same answer. */
  async refresh(request: CalendarRefreshRequest): Promise<CalendarRefreshResult> {
    const range = calendarRangeSchema.parse(request.range ?? this.defaultRange)
    const { timezone } = this
    const { signal, execution, runProfile, accountKeys, collectionOperation } = request
    const { commitGuard, sourceOperation = null } = execution ?? {}
    // Account keys are sorted, so their order makes no difference. A missing list becomes null and
    // stays distinct from an empty one.
    const scope = JSON.stringify([
      timezone,
      range,
      runProfile,
      accountKeys?.toSorted() ?? null,
      collectionOperation ?? null,
      sourceOperation,
    ])
    // Looked at again after each wait, because another waiting caller may have started its own
    // refresh first.
    while (this.#pending) {
      const { ended, ...asked } = this.#pending
      const isSame =
        asked.scope === scope && asked.signal === signal && asked.commitGuard === commitGuard
      // The signal must be the same too, or one caller's abort could end the refresh that another
      // still wants.
      if (isSame) return ended
      // A failure of the refresh ahead is dropped here, since it belongs to the caller who started
      // that one.
      await whileWanted(
        ended.catch(() => {}),
        signal,
      )
    }
    // No await may come between the check above and the assignment below, or two callers could
    // both start.
    const ended = this.#perform(request, { range, timezone })
    this.#pending = { scope, signal, commitGuard, ended }
    try {
      return await ended
    } finally {
      // Cleared after a failure as well. Left in place, it would give the old answer to equal
      // requests and never let others through.
      this.#pending = undefined
    }
  }

  async #perform(
    request: CalendarRefreshRequest,
    asked: Pick<RefreshContext, 'range' | 'timezone'>,
  ) {
    const { store, source, clock, changed } = this.#needs
    const now = () => clock.now()
    // Taken when the refresh starts, so time spent waiting behind another one does not use up the
    // 20 minutes.
    const deadlineAt = now().getTime() + unhurriedMs
    const execution = request.execution ?? { now, deadlineAt, retries: new RetryAllowance(3) }
    const heldOff = this.#heldOff
    const context = { store, source, clock, heldOff, ...asked, request: { ...request, execution } }
    const result = await performRefresh(context)
    // A partial result is announced as well; a throw is not.
    changed()
    return result
  }
}

const unhurriedMs = 20 * 60_000
