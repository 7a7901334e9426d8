import type { CalendarEvent, CalendarEventReference } from '../../shared/records/calendar.ts'

/** Answers whether one of the references means an event. */
export function referredTo(references: CalendarEventReference[]) {
  const whole = new Set<string>()
  const single = new Set<string>()
  for (const { calendarId, providerEventId, start } of references) {
    if (start === null) whole.add(idOf({ calendarId, providerEventId }))
    else single.add(idOf({ calendarId, providerEventId, start }))
  }
  return ({ calendarId, providerEventId, start }: CalendarEvent) =>
    whole.has(idOf({ calendarId, providerEventId })) ||
    single.has(idOf({ calendarId, providerEventId, start }))
}

/** Each once, the last one of the same at the place of the first. */
export function uniqueReferences(references: CalendarEventReference[]) {
  return [...new Map(references.map((reference) => [idOf(reference), reference])).values()]
}

export function idOf({
  calendarId,
  providerEventId,
  start = null,
}: Pick<CalendarEventReference, 'calendarId' | 'providerEventId'> &
  Partial<CalendarEventReference>) {
  // Asked for thousands of events at once, so that even their JSON would take too long.
  return `${calendarId}\n${providerEventId}\n${start}`
}
