import { Temporal } from 'temporal-polyfill'
import type {
  RoutineDefinition,
  RoutineId,
  RoutinePreference,
  RoutineSchedule,
} from '../../shared/records/routines.ts'

type DailySchedule = Exclude<RoutineSchedule, { frequency: 'hourly' }>

/** Where to look for a due time: ahead, or back. */
type Direction = 1 | -1

const minuteMs = 60_000

/** The first time after a moment at which a schedule is due. */
export function nextOccurrenceAt(schedule: RoutineSchedule, timeZone: string, after: Date) {
  return instantText(nearestDueTime(schedule, timeZone, after.getTime() + 1, 1))
}

/**
 * The last time up to a moment at which a schedule was due, if that was after another moment. It is
 * found from the end: the start may lie years back, when nothing ran or the clock was wrong.
 */
export function latestDueOccurrence(
  schedule: RoutineSchedule,
  timeZone: string,
  after: Date,
  until: Date,
) {
  const latest = nearestDueTime(schedule, timeZone, until.getTime(), -1)
  return latest > after.getTime() ? instantText(latest) : undefined
}

/** When each routine is due next. */
export function nextOccurrencesByRoutine(
  definitions: readonly RoutineDefinition[],
  preferences: readonly RoutinePreference[],
  timeZone: string,
  after: Date,
) {
  const next = definitions.map(({ id, defaultSchedule }) => {
    const preference = preferences.find(({ routineId }) => routineId === id)
    return [id, nextOccurrenceAt(preference?.schedule ?? defaultSchedule, timeZone, after)]
  })
  return Object.fromEntries(next) as Record<RoutineId, string>
}

function nearestDueTime(
  schedule: RoutineSchedule,
  timeZone: string,
  fromMs: number,
  direction: Direction,
) {
  return schedule.frequency === 'hourly'
    ? nearestMinute(schedule.minute, timeZone, fromMs, direction)
    : nearestDay(schedule, timeZone, fromMs, direction)
}

/** The nearest moment at which the clocks show this minute of an hour. */
function nearestMinute(minute: number, timeZone: string, fromMs: number, direction: Direction) {
  // The offset alone: reading the minute would also find out the date, which takes longer.
  const minuteAt = (ms: number) =>
    Math.floor((ms + zonedTime(ms, timeZone).offsetNanoseconds / 1e6) / minuteMs) % 60
  const round = direction > 0 ? Math.ceil : Math.floor
  const startMs = round(fromMs / minuteMs) * minuteMs
  const distance = (direction * (minute - minuteAt(startMs)) + 60) % 60
  const nearest = startMs + direction * distance * minuteMs
  if (minuteAt(nearest) === minute) return nearest

  // Clocks changed by half an hour on the way, as they do on Lord Howe Island.
  let ms = startMs
  while (minuteAt(ms) !== minute) ms += direction * minuteMs
  return ms
}

function nearestDay(
  schedule: DailySchedule,
  timeZone: string,
  fromMs: number,
  direction: Direction,
) {
  let date = zonedTime(fromMs, timeZone).toPlainDate()
  for (let days = 0; days <= 2000; days++) {
    if (scheduleDayMatches(schedule, date)) {
      const due = localTimeOnDate(schedule.localTime, date, timeZone)
      if (direction * (due - fromMs) >= 0) return due
    }
    date = date.add({ days: direction })
  }
  throw new RangeError('Unable to calculate the next routine occurrence')
}

function scheduleDayMatches(schedule: DailySchedule, date: Temporal.PlainDate) {
  switch (schedule.frequency) {
    case 'daily':
      return true
    case 'weekdays':
      return date.dayOfWeek <= 5
    case 'weekly':
      return date.dayOfWeek === schedule.weekday
    case 'monthly':
      return date.dayOfWeek === schedule.weekday && Math.ceil(date.day / 7) === schedule.weekOfMonth
  }
}

/** A time that the clocks skip comes later by the gap; of one that they repeat, the first counts. */
function localTimeOnDate(localTime: string, date: Temporal.PlainDate, timeZone: string) {
  return date.toZonedDateTime({ timeZone, plainTime: localTime }).epochMilliseconds
}

function zonedTime(ms: number, timeZone: string) {
  return Temporal.Instant.fromEpochMilliseconds(ms).toZonedDateTimeISO(timeZone)
}

/** Runs are named after this text, so it must stay the same for the same moment. */
function instantText(ms: number) {
  return new Date(ms).toISOString().replace('.000Z', 'Z')
}
