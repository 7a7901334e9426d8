/*
 * Answers with the meetings of one date for the calendar accounts of a request, refreshing
 * accounts whose copy isn't current if the turn allows it. `read` queries the stored copy, hashes
 * its circumstances into a scope, and lets a `Progress` for that scope decide which accounts to
 * read. A refresh notes its failures there and is followed by a second query. Both paths end in
 * `#conclude`, which notes the current accounts and saves the work. `load` has to come before
 * `mayRead`, and `complete` before `save`, because they share the outcomes in memory.
 */
import type {
  CalendarRefreshRequest,
  CalendarRefreshResult,
} from '../../calendar/refresh/CalendarRefresh.ts'
import type { CalendarRefreshService } from '../../calendar/refresh/CalendarRefreshService.ts'
import { calendarAccountTarget } from '../../calendar/refresh/calendarTarget.ts'
import { accountProblems } from '../../calendar/refresh/refreshProblems.ts'
import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { CalendarSnapshot } from '../../shared/records/calendar.ts'
import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'
import type { RoutineProblem, TargetOutcome } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { routineProblem } from '../../shared/routines/routineProblem.ts'
import { BriefingContinuation } from '../generation/failures.ts'
import { assertCurrent } from '../generation/Generation.ts'
import { hasTimeForBriefingStage } from '../generation/stageTime.ts'
import {
  type BriefingCalendarCoverage,
  briefingCalendarCoverageSchema,
  calendarEvidenceRevision,
  dayRange,
} from './calendarCoverage.ts'
import { identifyAccounts } from './identifyAccounts.ts'
import { type CalendarMeeting, meetingsOfDay } from './meetingsOfDay.ts'

interface CalendarRequest {
  localDate: string
  /** In which the briefing is made. */
  timezone: string
  runProfile: RunProfile
  externalAccounts: readonly RunExternalAccount[]
  signal: AbortSignal
  /** What earlier turns have settled, and which calendars are to be read again. */
  recovery?: CalendarRecovery
  execution: CalendarExecution
}

export interface CalendarRecovery {
  /**
   * Outcomes are taken over only if this equals the scope computed for the present turn.
   */
  scope?: string
  /**
   * When filled, just these targets may be read, and the saved work is narrowed to them. An empty
   * list counts as no choice.
   */
  targetIds?: string[]
  outcomes: TargetOutcome[]
}

/** What the turn of a routine gives; without a routine, less of it. */
export type CalendarExecution = Pick<RoutineExecutionContext, 'deadlineAt' | 'now' | 'retries'> &
  Partial<
    Pick<
      RoutineExecutionContext,
      | 'recoveryStrategy'
      | 'localOnly'
      | 'sourceOperation'
      | 'commitGuard'
      | 'stages'
      | 'acquisitionScopes'
      | 'dependencies'
    >
  >

export interface DayCalendar {
  meetings: CalendarMeeting[]
  /** The accounts whose meetings are all known. */
  currentAccountIds: string[]
  /** How the user calls the other accounts. */
  unreadNames: string[]
  work: BriefingCalendarCoverage
}

type Calendars = Pick<CalendarRefreshService, 'query' | 'refresh'>
type Account = CalendarSnapshot['accounts'][number]

/** Knows the meetings of one date, and reads the calendars of which it is not sure. */
export class BriefingCalendarReader {
  /**
   * Asked anew for each query and refresh, so the service isn't held between them.
   */
  #calendars: () => Calendars

  constructor(calendars: () => Calendars) {
    this.#calendars = calendars
  }

  async read(request: CalendarRequest): Promise<DayCalendar> {
    await assertCurrent(request)
    const expected = request.externalAccounts
      .filter(({ resources }) => resources.includes('calendar'))
      .map(({ externalAccountId }) => externalAccountId)
    // Without a calendar account there is nothing to query, and an empty day would look like a day
    // without meetings.
    if (!expected.length) {
      const message = 'No authorized calendar source is available.'
      throw new RoutineStageError('connector-unavailable', message)
    }
    const before = await this.#query(request, expected)
    const scope = scopeOf(request, before.accounts)
    const progress = await new Progress(request, scope).load()
    // Runs before any account is picked, so a choice that no longer matches the accounts fails
    // instead of quietly reading nothing.
    progress.assertKnown(before.accounts)
    const outdated = before.accounts.filter((account) => progress.mayRead(account))
    // A turn limited to local work can still answer while nothing needs reading. It stops here,
    // before the refresh, as soon as something does.
    if (outdated.length && request.execution.localOnly) throw new RoutineProviderRequired()

    // When too little time is left, the stored copy is used as it is. The accounts passed over get
    // no outcome, so `save` lists them as pending and a later turn can read them.
    const day =
      outdated.length && hasTimeForBriefingStage(request.execution, 'calendar')
        ? await this.#refresh(request, { expected, asked: outdated, scope, progress })
        : before
    return this.#conclude(request, day, progress)
  }

  async #refresh(
    request: CalendarRequest,
    { expected, asked, scope, progress }: Refresh,
  ): Promise<CalendarSnapshot> {
    const { localDate, runProfile, signal, execution } = request
    const keys = asked.map(({ accountId }) => sha256Hex(accountId))
    // The accounts are sorted so that the same set in another order gives the same collection
    // operation.
    const collection = [localDate, request.timezone, runProfile, expected.toSorted()]
    const refresh: CalendarRefreshRequest = {
      range: dayRange(localDate),
      runProfile,
      signal,
      execution,
      accountKeys: keys,
      collectionOperation: sha256Hex(
        JSON.stringify(['briefing-calendar-v1', execution.sourceOperation ?? null, ...collection]),
      ),
    }
    // Stays undefined when the refresh throws, and `readNow` then leaves the accounts as the
    // second query found them.
    let result: CalendarRefreshResult | undefined
    try {
      result = await this.#calendars().refresh(refresh)
      await assertCurrent(request)
      progress.takeProblems(result)
    } catch (failure) {
      // Comes before the failure is judged: if the turn itself is no longer current, that ends it,
      // and no account is blamed.
      await assertCurrent(request)
      const isCancelled = failure instanceof ProductError && failure.code === 'cancelled'
      // A failed save or a cancellation says nothing about a calendar, so it ends the turn. Other
      // failures become a retryable problem of each account asked, and the briefing goes on with
      // what is stored.
      if (failure instanceof WorkspaceSaveError || isCancelled) throw failure
      const { providerId } = runProfile
      const problem = routineProblem('daily-briefing', failure, { retryable: true, providerId })
      for (const { accountId } of asked) progress.fail(accountId, problem)
    }
    // The refresh reports how the accounts fared, while the events come from this new query.
    const day = await this.#query(request, expected)
    // An address that has just become known makes another identity: the next turn begins with it.
    if (scopeOf(request, day.accounts) !== scope) throw new BriefingContinuation()
    return { ...day, accounts: day.accounts.map((account) => readNow(account, result)) }
  }

  async #conclude(
    request: CalendarRequest,
    day: CalendarSnapshot,
    progress: Progress,
  ): Promise<DayCalendar> {
    const current = day.accounts.filter(isCurrent)
    // Replaces a failure carried over from an earlier turn, since outcomes are kept by target. It
    // has to happen before `save`, which writes both outcomes and revisions.
    for (const account of current) progress.complete(account, day)
    // Counts all accounts of the day, even when the run was to read only some of them.
    const complete = current.length === day.accounts.length
    const work = await progress.save(day.accounts, complete)
    return {
      meetings: meetingsOfDay(day, current, request.localDate),
      currentAccountIds: current.map(({ accountId }) => accountId),
      unreadNames: day.accounts
        .filter((account) => !current.includes(account))
        .map(({ address, label }) => address ?? label),
      work,
    }
  }

  async #query(request: CalendarRequest, expected: readonly string[]) {
    const { localDate, runProfile, timezone } = request
    const snapshot = await this.#calendars().query(dayRange(localDate), { runProfile })
    await assertCurrent(request)
    // The user has just landed: the next turn has the days of the new zone.
    if (snapshot.timezone !== timezone) throw new BriefingContinuation()
    // Puts the accounts in the order of the request and drops those it doesn't name. Each expected
    // id must match exactly one account; none or two fails below.
    const accounts = expected.map((id) =>
      snapshot.accounts.filter(({ accountId }) => accountId === id),
    )
    if (accounts.some(({ length }) => length !== 1)) {
      throw new ProductError('policy-blocked', 'Calendar account access changed.')
    }
    return { ...snapshot, accounts: accounts.flat() }
  }
}

interface Refresh {
  expected: readonly string[]
  asked: Account[]
  scope: string
  progress: Progress
}

/** What is settled of the calendars of one date, for this turn and later ones. */
class Progress {
  #request: CalendarRequest
  #scope: string
  /**
   * By target id, so an account has one outcome and the latest wins.
   */
  #outcomes = new Map<string, TargetOutcome>()
  #revisions: Record<string, string> = {}

  constructor(request: CalendarRequest, scope: string) {
    this.#request = request
    this.#scope = scope
  }

  /** Takes over the earlier failures, as long as the calendars are the same. */
  async load() {
    const { recovery, execution } = this.#request
    const text = await execution.stages?.read(this.#key)
    await assertCurrent(this.#request)
    const saved = briefingCalendarCoverageSchema.safeParse(parseJson(text ?? '')).data
    // What the request hands over goes before what the stage storage holds, provided its scope
    // fits. The two aren't merged.
    const earlier = [recovery, saved].find((work) => work?.scope === this.#scope)
    for (const outcome of earlier?.outcomes ?? []) {
      // Completed outcomes are left behind: whether an account is current is decided afresh from
      // its copy, and `complete` then settles it again.
      if (outcome.outcome === 'failed') this.#outcomes.set(outcome.targetId, outcome)
    }
    return this
  }

  /** A run that is to read one calendar again must find it. */
  assertKnown(accounts: readonly Account[]) {
    const known = accounts.map(({ accountId }) => this.#target(accountId))
    if (!this.#chosen || this.#chosen.every((target) => known.includes(target))) return
    throw new ProductError('validation-failed', 'Briefing calendar recovery scope changed.')
  }

  /** Within one run, a calendar that has failed is read again only when somebody asks for it. */
  mayRead(account: Account) {
    if (isCurrent(account)) return false
    const target = this.#target(account.accountId)
    // A choice decides alone, because `false` doesn't fall through `??`. If A has failed and B is
    // unread, choosing A allows A and refuses B; without a choice, A is refused and B allowed.
    return this.#chosen?.includes(target) ?? !this.#outcomes.has(target)
  }

  /** In the words that the calendar itself has for them, so that both are one and the same to the user. */
  takeProblems(result: CalendarRefreshResult) {
    const { providerId } = this.#request.runProfile
    for (const [accountId, problem] of accountProblems(result, providerId)) {
      // A deferred account wasn't reached, so its failure counts 0 reads instead of 1.
      const isDeferred = result.deferredAccounts.some((account) => account.accountId === accountId)
      this.fail(accountId, problem, isDeferred ? 0 : 1)
    }
  }

  /** `reads`: 0 for an account that was not asked. */
  fail(accountId: string, problem: RoutineProblem, reads: 0 | 1 = 1) {
    this.#settle(accountId, {
      problem,
      outcome: 'failed',
      observedAt: this.#now(),
      counts: { sourceAccounts: reads },
    })
  }

  complete({ accountId, identityKey, refreshedAt }: Account, day: CalendarSnapshot) {
    const { localDate, timezone, runProfile } = this.#request
    // Can't be null here, because `#conclude` passes only accounts that `isCurrent` accepts.
    const observedAt = refreshedAt!
    this.#settle(accountId, {
      observedAt,
      problem: null,
      outcome: 'completed',
      counts: { sourceAccounts: 1 },
    })
    // Made from this account's own events and the time they were read, so a change in either can
    // be told from the revision.
    this.#revisions[this.#target(accountId)] = calendarEvidenceRevision({
      accountId,
      identityKey,
      observedAt,
      timezone,
      runProfile,
      range: dayRange(localDate),
      events: day.events.filter((event) => event.accountId === accountId),
    })
  }

  async save(accounts: readonly Account[], complete: boolean): Promise<BriefingCalendarCoverage> {
    const { execution } = this.#request
    const isWanted = (target: string) => this.#chosen?.includes(target) ?? true
    // With A current, B failed and C passed over for lack of time, A and B have outcomes, C is
    // pending, A alone has a revision, and `complete` is false.
    const work = briefingCalendarCoverageSchema.parse({
      scope: this.#scope,
      pendingTargetIds: accounts
        .filter((account) => !isCurrent(account))
        .map(({ accountId }) => this.#target(accountId))
        .filter((target) => isWanted(target) && !this.#outcomes.has(target)),
      outcomes: [...this.#outcomes.values()].filter(({ targetId }) => isWanted(targetId)),
      outputRevisions: Object.fromEntries(
        Object.entries(this.#revisions).filter(([target]) => isWanted(target)),
      ),
      complete,
    })
    // Checked right before the write, so that a turn that has ended doesn't overwrite the work,
    // and again after it, since the turn may end while writing.
    await assertCurrent(this.#request)
    await execution.stages?.write(this.#key, JSON.stringify(work))
    await assertCurrent(this.#request)
    return work
  }

  #settle(accountId: string, outcome: Omit<TargetOutcome, 'targetId'>) {
    const targetId = this.#target(accountId)
    this.#outcomes.set(targetId, { targetId, ...outcome })
  }

  #target(accountId: string) {
    return calendarAccountTarget(dayRange(this.#request.localDate), accountId)
  }

  /** The calendars that are to be read again, when somebody has asked for some. */
  get #chosen() {
    const { targetIds } = this.#request.recovery ?? {}
    // Gives undefined for an empty list, on which the `??` fallbacks in `mayRead` and `save` rely.
    return targetIds?.length ? targetIds : undefined
  }

  get #key() {
    // Holds the scope, so work done under other circumstances lies under another key and isn't
    // overwritten.
    return sha256Hex(JSON.stringify(['briefing-calendar-work-v1', this.#scope]))
  }

  #now() {
    return this.#request.execution.now().toISOString()
  }
}

function isCurrent({ freshness, refreshedAt }: Account) {
  return freshness === 'current' && refreshedAt !== null
}

/** What the same run has read already isn't read again, though its copy may look old by now. */
function readNow(account: Account, result: CalendarRefreshResult | undefined): Account {
  const { accountId } = account
  const refreshedAt = result?.accountObservedAt[accountId]
  // Needs both the completion and a time of reading; with one of them missing, the queried
  // freshness stands.
  return result?.completedAccounts.includes(accountId) && refreshedAt
    ? { ...account, freshness: 'current', refreshedAt }
    : account
}

function scopeOf(request: CalendarRequest, accounts: readonly Account[]) {
  const { localDate, timezone, runProfile, externalAccounts } = request
  // Sorted, so the order of accounts doesn't matter, while a changed `identityKey` gives another
  // scope. Earlier failures then no longer apply, and a refresh that causes the change ends its
  // turn.
  const identities = accounts
    .map(({ accountId, identityKey }) => JSON.stringify([accountId, identityKey]))
    .sort()
  return sha256Hex(
    JSON.stringify([
      localDate,
      timezone,
      runProfile,
      identifyAccounts(externalAccounts),
      identities,
    ]),
  )
}
