/*
 * Holds meetings and two accounts in memory and answers calendar queries and refreshes from them.
 * A refresh never changes the meetings; it only stamps an account as read or reports its failure.
 * `query` then derives each account's freshness from that stamp and the same test clock, so a test
 * controls both through time.
 */
import type {
  CalendarRefreshRequest,
  CalendarRefreshResult,
} from '../../src/calendar/refresh/CalendarRefresh.ts'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import {
  type CalendarEvent,
  type CalendarRange,
  type CalendarSnapshot,
  localDateOfInstant,
  overlapsRange,
} from '../../src/shared/records/calendar.ts'
import type { TestClock } from './TestClock.ts'

interface Account {
  accountId: string
  identityKey: string
  refreshedAt: string | null
  /** Why it can't be read. */
  failure?: { code: string; retryNotBefore?: string }
  /** Each read lasts so long. */
  seconds?: number
}

/** Two calendars whose meetings a test lists, in place of the stored copy and its refresh. */
export class ListedCalendars {
  /**
   * Decides which day is today and which meetings overlap a range. `add` doesn't use it.
   */
  timezone = 'UTC'
  readonly accounts: Record<'work' | 'museum', Account> = {
    work: { accountId: 'work', identityKey: 'work-1', refreshedAt: null },
    museum: { accountId: 'museum', identityKey: 'museum-1', refreshedAt: null },
  }
  readonly events: CalendarEvent[] = []
  /** The accounts that were read, in their order. */
  readonly reads: string[] = []
  #clock: TestClock
  #address: string

  constructor(clock: TestClock, address: string) {
    this.#clock = clock
    this.#address = address
  }

  /**
   * The title also serves as the key, so two meetings with one title need their own `eventKey` in
   * `fields`. A meeting lasts 30 minutes: a start at 09:00 ends at 09:30. The end follows the
   * `start` argument, even if `fields` replaces the start. An unreadable start throws.
   */
  add(title: string, start: string, attendees: string[], fields: Partial<CalendarEvent> = {}) {
    this.events.push({
      eventKey: title,
      accountId: 'work',
      calendarId: 'primary',
      providerEventId: title,
      title,
      attendees,
      allDay: false,
      start,
      timezone: 'UTC',
      location: null,
      end: new Date(Date.parse(start) + 1_800_000).toISOString(),
      joinUrl: null,
      openUrl: null,
      recurring: false,
      ...fields,
    })
  }

  async query(range: CalendarRange): Promise<CalendarSnapshot> {
    // Read once, so that today and the ages of both accounts rest on the same instant.
    const now = this.#clock.now()
    return {
      range,
      timezone: this.timezone,
      today: localDateOfInstant(now.toISOString(), this.timezone),
      events: this.events.filter(overlapsRange(range, this.timezone)),
      accounts: Object.values(this.accounts).map((account) => {
        const { accountId, identityKey, refreshedAt } = account
        // Counts only for an account that has been read. Under 600,000 ms, or ten minutes, it is
        // current; at exactly ten minutes it is stale.
        const age = now.getTime() - Date.parse(refreshedAt ?? '')
        return {
          accountId,
          identityKey,
          refreshedAt,
          role: 'work',
          issue: null,
          connectorId: 'google-calendar',
          label: accountId,
          address: this.#address,
          freshness: refreshedAt ? (age < 600_000 ? 'current' : 'stale') : 'missing',
        }
      }),
    }
  }

  async refresh({ range, accountKeys }: CalendarRefreshRequest): Promise<CalendarRefreshResult> {
    // Keys are hashes of account ids, not the ids themselves. Without `accountKeys` no account is
    // asked, and the result is completed with zero accounts.
    const asked = Object.values(this.accounts).filter(({ accountId }) =>
      accountKeys?.includes(sha256Hex(accountId)),
    )
    const failures: CalendarRefreshResult['failures'] = []
    const accountObservedAt: Record<string, string> = {}
    // Accounts are read one after another, work before museum, whatever the order of the keys.
    for (const account of asked) {
      const { accountId, failure, seconds = 0 } = account
      this.reads.push(accountId)
      this.#clock.sleep(seconds * 1000)
      // Taken after the sleep, so it marks the end of the read.
      const observedAt = this.#clock.now().toISOString()
      accountObservedAt[accountId] = observedAt
      const about = { accountId, connectorId: 'google-calendar', stage: 'read' } as const
      // A failed account keeps its earlier `refreshedAt`, so it goes on ageing in `query`,
      // although the result does say when it was observed.
      if (failure) failures.push({ ...about, ...failure })
      else account.refreshedAt = observedAt
    }
    const failed = failures.map(({ accountId }) => accountId)
    // One failure is enough for a partial outcome, and it stays partial when both accounts fail.
    return {
      range: range!,
      outcome: failed.length ? 'partial' : 'completed',
      accounts: asked.length,
      events: 0,
      failed,
      failures,
      accountObservedAt,
      completedAccounts: asked
        .map(({ accountId }) => accountId)
        .filter((accountId) => !failed.includes(accountId)),
      remainingAccounts: [],
      deferredAccounts: [],
      accountEventCounts: {},
      sourceObservations: [],
      effectiveProfile: null,
      fallbackReason: null,
    }
  }
}
