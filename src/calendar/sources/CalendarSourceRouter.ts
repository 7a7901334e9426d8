/*
 * Groups the accounts that the sources of one AI provider list, so that a calendar reachable in
 * several ways appears once, and scans it by trying these routes in order. The first final result
 * ends the search; partial results are kept in case no route does better. Outside, an account goes
 * by the shared key of its group, while each source gets the account and checkpoint under its own
 * identity. `#scanRoute` translates between the two and checks access again before progress is
 * passed on or events are returned.
 */
import { claimRetryOrYield } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isRetryDeferred } from '../../shared/errors/sourceFailure.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { CalendarAccount, CalendarEvent } from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { checkEvents } from '../state/keptEvents.ts'
import type { CalendarScanRequest, CalendarScanResult, CalendarSource } from './CalendarSource.ts'
import { calendarIdentityKey, routedEventKey } from './calendarIdentityKey.ts'
import { calendarProvider } from './calendarProvider.ts'
import { isRetrySpent } from './isRetrySpent.ts'

interface Needs {
  /** By AI provider; the first that can read a calendar does. */
  sources: { providerId: string; source: CalendarSource }[]
  selectedProvider(): string
}

/** One way to a calendar, with the account as its source lists it. */
interface Route {
  source: CalendarSource
  account: CalendarAccount
}

/** Lists each calendar once, and reads it with the AI that the user has chosen. */
export class CalendarSourceRouter implements CalendarSource {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async accounts(profile?: RunProfile) {
    const groups = await this.#groups(profile)
    // The first route lends its account to the whole group, under the key that `scan` later looks
    // up.
    return [...groups].map(([identityKey, [route]]) => ({ ...route!.account, identityKey }))
  }

  async scan(request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, runProfile, signal, execution } = request
    const routes = (await this.#groups(runProfile)).get(account.identityKey) ?? []
    const partial: { route: Route; result: CalendarScanResult }[] = []
    // Stands until a route throws, so it is what the caller gets when the calendar has no route at
    // all.
    let failure: unknown = new ProductError(
      'runtime-unavailable',
      'The selected calendar source is unavailable. Check its connection.',
    )
    for (const route of routes) {
      try {
        // The first route is free; each further one has to be claimed as a retry.
        if (route !== routes[0]) await claimRetryOrYield(execution, signal)
      } catch (refusal) {
        if (!isRetrySpent(refusal)) throw refusal
        // With no retry left, a partial result is better than an error, and without one the last
        // failure is thrown.
        if (partial.length) break
        throw failure
      }
      try {
        const result = await this.#scanRoute(route, request)
        if (isFinal(result)) return result
        partial.push({ route, result })
      } catch (error) {
        // Another route can't help against an abort, a set waiting time or a failed save. Other
        // errors are recorded, and the next route gets its turn.
        if (signal.aborted || mustEnd(error)) throw error
        diagnostics.capture('calendar.refresh-issue', error, {
          resource: 'calendar',
          stage: 'scan',
          outcome: 'partial',
          provider: calendarProvider(account),
        })
        failure = error
      }
    }
    for (const { route, result } of partial) {
      // Other routes were tried since this result came in, so its account may be gone by now. The
      // first one still listed is returned, in the order of the routes.
      if (await isCurrent(route, account.identityKey, runProfile)) return result
    }
    throw failure
  }

  /** All ways to each calendar, by its identity. */
  async #groups(profile?: RunProfile) {
    const providerId = profile?.providerId ?? this.#needs.selectedProvider()
    const sources = this.#needs.sources.filter((entry) => entry.providerId === providerId)
    // If one source can't list its accounts, the whole grouping fails, rather than showing a
    // calendar list with gaps.
    const lists = await Promise.all(sources.map(({ source }) => source.accounts(profile)))
    const groups = new Map<string, Route[]>()
    for (const [index, accounts] of lists.entries()) {
      const { source } = sources[index]!
      for (const account of accounts) {
        const key = calendarIdentityKey(account)
        const group = groups.get(key) ?? []
        // The same account listed twice by one source gives one route; through another source it
        // is a route of its own.
        const isKnown = group.some(
          (route) => route.source === source && isSame(route.account, account),
        )
        if (!isKnown) groups.set(key, [...group, { source, account }])
      }
    }
    return groups
  }

  async #scanRoute(route: Route, request: CalendarScanRequest): Promise<CalendarScanResult> {
    const { account, checkpoint, onCheckpoint, runProfile, ...rest } = request
    // The identity in the source's own terms, unlike that of `account`, which is the key of the
    // group.
    const { identityKey } = route.account
    const assertCurrent = async () => {
      if (await isCurrent(route, account.identityKey, runProfile)) return
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    // A checkpoint goes along only if it was made under this route's identity, because its
    // position would mean nothing to another. Otherwise the route starts from the beginning.
    const result = await route.source.scan({
      ...rest,
      runProfile,
      account: route.account,
      ...(checkpoint?.sourceIdentityKey === identityKey && { checkpoint }),
      ...(onCheckpoint && {
        async onCheckpoint(progress) {
          await assertCurrent()
          await onCheckpoint(progress)
        },
      }),
    })
    // Access may have been lost during the scan, and then even a complete result must not be
    // returned.
    await assertCurrent()
    const events = await checkEvents(ownEvents(result.events, route.account, account))
    return { ...result, sourceIdentityKey: identityKey, events }
  }
}

/** Those of the account that was read, under the identity by which others know it. */
function* ownEvents(events: CalendarEvent[], read: CalendarAccount, listed: CalendarAccount) {
  for (const event of events) {
    // Events of other accounts in the answer are dropped before the ids are rewritten; afterwards
    // they could no longer be told apart.
    if (event.accountId !== read.accountId) continue
    yield {
      ...event,
      accountId: listed.accountId,
      eventKey: routedEventKey(listed.identityKey, event),
      sourceIdentityKey: read.identityKey,
    }
  }
}

/**
 * Asks the source anew each time. The account must be listed with the same ids and still belong to
 * the same group.
 */
async function isCurrent({ source, account }: Route, identityKey: string, profile: RunProfile) {
  const accounts = await source.accounts(profile)
  return accounts.some(
    (listed) => isSame(listed, account) && calendarIdentityKey(listed) === identityKey,
  )
}

function isSame(one: CalendarAccount, other: CalendarAccount) {
  return one.accountId === other.accountId && one.identityKey === other.identityKey
}

/** Whether another way to the calendar would be of no use. */
function isFinal({ complete, continuation, failure }: CalendarScanResult) {
  // A continuation without a failure is final as well: the next turn goes on with it, while a
  // change of route would give up its position.
  return (
    complete || (continuation && !failure) || (failure !== undefined && isRetryDeferred(failure))
  )
}

function mustEnd(error: unknown) {
  return (
    extractRetryNotBefore(error) !== undefined ||
    error instanceof WorkspaceSaveError ||
    (error instanceof ProductError && error.code === 'cancelled')
  )
}
