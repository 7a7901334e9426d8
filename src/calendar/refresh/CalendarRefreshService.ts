import { ProductError } from '../../shared/errors/ProductError.ts'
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
import type { CalendarSource } from '../sources/CalendarSource.ts'
import type { CalendarStateStore } from '../state/CalendarStateStore.ts'
import type {
  CalendarRefreshRequest,
  CalendarRefreshResult,
  SourceRefreshEvidence,
} from './CalendarRefresh.ts'
import { containsRange, queryCalendar } from './queryCalendar.ts'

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

/** Owns the copy of the user's calendars: answers what is in it, and brings it up to date. */
export class CalendarRefreshService {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** That of the workspace, now. */
  get timezone() {
    return this.#needs.timezone()
  }

  /** The six weeks that show this month. */
  get defaultRange() {
    const { clock } = this.#needs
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
      const observed = (states[identityKey]?.coverage ?? [])
        .filter((entry) => entry.complete && entry.timezone === timezone())
        .filter((entry) => containsRange(entry.range, range))
        .map(({ refreshedAt }) => refreshedAt)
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

  async refresh(_: CalendarRefreshRequest): Promise<CalendarRefreshResult> {
    throw new ProductError('unsupported', 'Calendars cannot be refreshed yet.')
  }
}

/** By which routines name the refresh of one account and range. */
export function calendarAccountTarget({ from, to }: CalendarRange, accountId: string) {
  return `calendar-account:${from}:${to}:${sha256Hex(accountId)}`
}
