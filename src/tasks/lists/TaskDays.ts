import { localDateContext } from '../../shared/localDateContext.ts'
import {
  isUndatedTask,
  type ObligationDraft,
  type ObligationView,
  type StoredObligation,
} from '../../shared/records/tasks.ts'
import { resolveTimezoneSource, type TimezoneSource } from '../../shared/TimezoneResolver.ts'
import type { DailyParticipantIndex } from '../DailyParticipantIndex.ts'

interface Needs {
  timezone: TimezoneSource
  clock: { now(): Date }
  participants?: Pick<DailyParticipantIndex, 'identityKeys'>
}

const dayMs = 86_400_000

/** What of a task or suggestion decides whether it belongs to a day. */
type Dated = Pick<ObligationDraft, 'scope' | 'counterparty' | 'scheduledFor' | 'due'>

/** Tells today from other days, as the user lives them. */
export class TaskDays {
  #needs: Needs
  /** The views of one day: whoever lists thousands of tasks again finds them here. */
  #views = { day: '', known: new WeakMap<StoredObligation, ObligationView>() }

  constructor(needs: Needs) {
    this.#needs = needs
  }

  now() {
    return this.#needs.clock.now().toISOString()
  }

  today() {
    const { clock, participants, timezone: source } = this.#needs
    const now = clock.now()
    const timezone = resolveTimezoneSource(source)
    const { localDate, weekStart } = localDateContext(now, timezone)
    const keys = participants?.identityKeys(localDate)

    /** Something owed belongs to the day on which its person is met, all else to its date. */
    const concerns = ({ scope, counterparty, scheduledFor, due }: Dated) =>
      scope === 'interpersonal'
        ? !!counterparty?.identityKeys.some((key) => keys?.has(key))
        : scheduledFor === localDate || (!!due && due.date <= localDate)

    const day = `${timezone} ${localDate}`
    if (this.#views.day !== day) this.#views = { day, known: new WeakMap() }
    const { known } = this.#views
    const { format } = new Intl.DateTimeFormat('sv-SE', { timeZone: timezone, dateStyle: 'short' })
    const dateOf = (instant: string) => format(Date.parse(instant))
    // Most of what was ever done can be told apart by its text, whatever zone that names.
    const dayBefore = new Date(Date.parse(localDate) - dayMs).toISOString().slice(0, 10)

    return {
      now: now.toISOString(),
      localDate,
      weekStart,
      isNow: (instant: string) => instant >= dayBefore && dateOf(instant) === localDate,
      concerns,
      /** Undated tasks stand on every day; undated suggestions don't. */
      includes: (task: Dated) => isUndatedTask(task) || concerns(task),
      show(task: StoredObligation) {
        const view = known.get(task) ?? showTask(task, localDate, dateOf)
        known.set(task, view)
        return view
      },
    }
  }
}

/** The task as the window lists it, without the words of its sources. */
function showTask(
  { relativePath: _, sources, ...task }: StoredObligation,
  localDate: string,
  dateOf: (instant: string) => string,
): ObligationView {
  const age = Date.parse(localDate) - Date.parse(dateOf(task.committedAt))
  return {
    ...task,
    ageDays: Math.max(0, Math.round(age / dayMs)),
    closedOn: task.closedAt && dateOf(task.closedAt),
    sources: sources.map(({ sourceId, kind, occurredAt, label }) => ({
      sourceId,
      kind,
      occurredAt,
      label,
    })),
  }
}
