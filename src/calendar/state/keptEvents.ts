import { deepFreeze } from '../../shared/deepFreeze.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { type CalendarEvent, calendarEventSchema } from '../../shared/records/calendar.ts'

/**
 * Nobody changes an event once it is made. So each is checked only once, and a page of new ones costs
 * the same however many are stored.
 */
const keptEvents = new WeakMap<object, CalendarEvent>()
const checkedLists = new WeakSet<object>()

/** Fails when one isn't valid. Others work in between: there may be thousands. */
export async function checkEvents(events: Iterable<CalendarEvent>): Promise<CalendarEvent[]> {
  if (Array.isArray(events) && checkedLists.has(events)) return events
  const checked: CalendarEvent[] = []
  const descriptions = new Map<string, string>()
  const work = new LongWork()
  for (const event of events) {
    if (work.isPauseDue) await work.pause()
    checked.push(keep(event, descriptions))
  }
  checkedLists.add(Object.freeze(checked))
  return checked
}

/** As JSON, with its fields in the order of the record. */
export function eventText(event: CalendarEvent) {
  return JSON.stringify(keep(event))
}

/** The meetings of a series have the same description, often a long one, which is held only once. */
function keep(given: unknown, descriptions = new Map<string, string>()) {
  const known = keptEvents.get(Object(given))
  if (known) return known
  const event = calendarEventSchema.parse(given)
  const { description } = event
  if (description) {
    event.description = descriptions.get(description) ?? description
    descriptions.set(description, event.description)
  }
  deepFreeze(event)
  keptEvents.set(Object(given), event).set(event, event)
  return event
}
