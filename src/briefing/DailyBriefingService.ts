import { briefedDays, briefingDates } from '../shared/briefingDates.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { localDateContext } from '../shared/localDateContext.ts'
import {
  type BriefingDay,
  type BriefingSnapshot,
  briefingDaySchema,
} from '../shared/records/briefing.ts'
import type { CalendarStateFile } from '../shared/records/calendar.ts'
import { ActiveRoutineStates, type RoutineState } from '../shared/records/routines.ts'
import { shiftLocalDate } from '../shared/shiftLocalDate.ts'
import type { BriefingEvidenceCollector } from './evidence/BriefingEvidenceCollector.ts'
import { followCalendar } from './followCalendar.ts'
import { GatheredEvidence } from './GatheredEvidence.ts'
import { type BriefingNeeds, type BriefingRequest, generateBriefing } from './generateBriefing.ts'
import { BriefingContinuation } from './generation/failures.ts'
import { assertCurrent } from './generation/Generation.ts'
import { joinDraft } from './joinBriefings.ts'
import { keepReadableMeetings } from './keepReadableMeetings.ts'
import { assertLocalDate } from './storage/BriefingStore.ts'

interface Needs extends Omit<BriefingNeeds, 'gathered'> {
  evidence: BriefingEvidenceCollector
  /** Of the workspace, at this moment. */
  timezone(): string
  /** The accounts whose calendars may be read now. */
  readableCalendars(): Promise<ReadonlySet<string>>
  /** The copy of the user's calendars. */
  calendars(): Promise<CalendarStateFile>
  /** The last run that was about the date; null while nobody knows. */
  latestRun(localDate: string): Promise<LatestRun | null>
}

export interface LatestRun {
  occurrenceId: string
  state: RoutineState
}

const dayMs = 86_400_000

/** The briefings of the last months and of the coming week. */
export class DailyBriefingService {
  #needs: Needs
  #gathered: GatheredEvidence
  /** The last day on which old briefings were removed, and the end of that. */
  #pruned: { today: string; done: Promise<void> } | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#gathered = new GatheredEvidence(needs)
  }

  get timezone() {
    return this.#needs.timezone()
  }

  /** Today and the six days after it; of these, only those that were asked for. */
  async targetDates(requested: readonly string[] = []) {
    const today = this.#today()
    await this.#enforceRetention(today)
    const dates = Array.from({ length: briefedDays }, (_, days) => shiftLocalDate(today, days))
    return requested.length ? dates.filter((date) => requested.includes(date)) : dates
  }

  /** The briefing of a date, with what a run under way has prepared so far. */
  async get(localDate: string): Promise<BriefingDay> {
    const today = await this.access(localDate)
    const latest = await this.#needs.latestRun(localDate)
    const isPast = localDate < today
    const saved = await this.#read(localDate, isActive(latest?.state))
    // What was prepared for a day that is over stays as it was.
    const snapshot = saved && !isPast ? followCalendar(saved, await this.#needs.calendars()) : saved
    return briefingDaySchema.parse({
      localDate,
      snapshot,
      freshness: this.#freshness(snapshot, isPast),
      latestRoutineState: latest?.state ?? null,
      latestRoutineOccurrenceId: latest?.occurrenceId ?? null,
      canRefresh: !isPast,
      readOnly: isPast,
      message: snapshot ? null : reasonForNone(isPast, latest?.state),
    })
  }

  /** Whether this is all that is saved of its date: a calendar may be closed to Tavrin for now. */
  async isWhole({ localDate, revision }: BriefingSnapshot) {
    const saved = await this.#needs.store.read(localDate)
    return saved?.revision === revision
  }

  async evidenceDetail(localDate: string, evidenceId: string) {
    const { snapshot } = await this.get(localDate)
    const item = snapshot?.evidence.find((evidence) => evidence.evidenceId === evidenceId)
    if (item) return item
    throw new ProductError('not-found', 'Briefing source not found')
  }

  /** Prepares the briefing of a date, or goes on with it. */
  async generate(request: Omit<BriefingRequest, 'timezone'>) {
    await assertCurrent(request)
    const { timezone } = this
    const today = await this.access(request.localDate)
    if (request.localDate < today) {
      throw new ProductError('policy-blocked', 'Past briefings are read-only.')
    }
    const needs = { ...this.#needs, gathered: this.#gathered }
    const result = await generateBriefing(needs, { ...request, timezone })
    // The user has landed meanwhile: other meetings are of that day now.
    if (this.timezone !== timezone) throw new BriefingContinuation()
    return result
  }

  maintainRetention() {
    return this.#enforceRetention(this.#today())
  }

  /** Fails for a date of which there can't be a briefing; answers today's. */
  async access(localDate: string) {
    assertLocalDate(localDate)
    const today = this.#today()
    await this.#enforceRetention(today)
    const { first, last } = briefingDates(today)
    if (localDate < first) {
      const message = 'Daily Briefing keeps 90 days of saved history.'
      throw new ProductError('validation-failed', message)
    }
    if (localDate > last) {
      const message = 'Daily Briefing supports saved history and the next seven days.'
      throw new ProductError('validation-failed', message)
    }
    return today
  }

  async #read(localDate: string, isBeingMade: boolean) {
    const { store } = this.#needs
    const [saved, draft] = await Promise.all([
      store.read(localDate),
      isBeingMade ? store.readDraft(localDate) : null,
    ])
    const briefing = joinDraft(draft, saved)
    return briefing && keepReadableMeetings(briefing, await this.#needs.readableCalendars())
  }

  #freshness(snapshot: BriefingSnapshot | null, isPast: boolean): BriefingDay['freshness'] {
    if (!snapshot) return 'missing'
    const age = this.#needs.clock.now().getTime() - Date.parse(snapshot.sourceCutoff)
    return snapshot.timezone === this.timezone && (isPast || age < dayMs) ? 'current' : 'stale'
  }

  #today() {
    return localDateContext(this.#needs.clock.now(), this.timezone).localDate
  }

  /** Once a day, however many ask. A failure is tried again by the next one, and stops nobody. */
  #enforceRetention(today: string) {
    if (this.#pruned?.today === today) return this.#pruned.done
    const pruned = { today, done: this.#prune(today) }
    this.#pruned = pruned
    return pruned.done
  }

  async #prune(today: string) {
    try {
      await this.#needs.store.pruneBefore(briefingDates(today).first)
    } catch (failure) {
      this.#pruned = undefined
      const about = { routineId: 'daily-briefing', stage: 'storage' } as const
      diagnostics.capture('briefing.retention-issue', failure, about)
    }
  }
}

function reasonForNone(isPast: boolean, state: RoutineState | undefined) {
  if (isPast) return 'No briefing was generated for this day.'
  if (state === 'blocked' || state === 'failed' || state === 'partial') {
    return "Briefing couldn't be prepared."
  }
  return isActive(state) ? 'Briefing is being prepared.' : null
}

function isActive(state: RoutineState | undefined) {
  return ActiveRoutineStates.some((active) => active === state)
}
