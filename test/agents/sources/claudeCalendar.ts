/*
 * Answers Claude's Google Calendar tools from the calendars kept in a test world. Each call first
 * picks a calendar with calendarOf. Listing events expands the stored entries into occurrences
 * within a time range, filters them and cuts a page, while creating and answering events write to
 * the stored entries through world.change. What would reach other people is then recorded with
 * noteSent, after the change has been made.
 */
import { calendarOf, googleEvent, occurrencesBetween, searchRange, zoneOf } from './calendars.ts'
import { noteSent, recipients } from './outbox.ts'
import { notFound, pageOf, type SourceTool } from './SourceTool.ts'

/** Which kinds are left out unless they are asked for. */
const hiddenKinds = ['birthday', 'workingLocation']

/** Google Calendar as Claude's connector offers it. */
export const claudeCalendar: Record<string, SourceTool> = {
  list_calendars: {
    takes: [],
    call(_, { world }) {
      const own = calendarOf(world, 'google')
      const shared = world.read('calendar').filter(({ isShared }) => isShared)
      return {
        calendars: [own, ...shared].map((calendar) => {
          const { address, name = address } = calendar
          // Compared by identity, so only the user's own calendar is marked. For the others this
          // is false, and spreading false adds no field.
          const primary = calendar === own && { primary: true }
          return { id: address, summary: name, ...primary, timeZone: zoneOf(calendar) }
        }),
      }
    },
  },
  list_events: {
    takes: [
      'calendarId',
      'startTime',
      'endTime',
      'eventType',
      'fullText',
      'orderBy',
      'pageSize',
      'pageToken',
      'timeZone',
    ],
    call(input, { world }) {
      const { startTime, endTime, eventType, fullText = '', pageSize = 100, pageToken } = input
      const calendar = calendarOf(world, 'google', input.calendarId)
      // Brings both spellings together: WORKING_LOCATION becomes workinglocation, which equals the
      // lowercased workingLocation of an entry.
      const kinds = eventType?.map((kind: string) => kind.toLowerCase().replaceAll('_', ''))
      // Kinds that are asked for replace the hidden list, so a birthday shows up only when named.
      // An entry without a kind answers to "default".
      const found = occurrencesBetween(calendar, ...searchRange(startTime, endTime)).filter(
        ({ entry }) =>
          (kinds
            ? kinds.includes((entry.kind ?? 'default').toLowerCase())
            : !hiddenKinds.includes(entry.kind ?? '')) &&
          JSON.stringify(entry).toLowerCase().includes(fullText.toLowerCase()),
      )
      const updated = new Date().toISOString()
      const about = { summary: calendar.address, timeZone: zoneOf(calendar), updated }
      // An answer without events has no list at all.
      if (found.length === 0)
        return { accessRole: calendar.isShared ? 'writer' : 'owner', ...about }
      const question = JSON.stringify([startTime, endTime, eventType, fullText])
      const { items, next } = pageOf(found, pageSize, pageToken, question)
      return {
        events: items.map((event) => googleEvent(event, calendar, 'claude')),
        ...(next && { nextPageToken: next }),
      }
    },
  },
  create_event: {
    takes: [
      'calendarId',
      'summary',
      'startTime',
      'endTime',
      'attendees',
      'description',
      'location',
    ],
    changes: true,
    call(input, { world, tool }) {
      const { calendarId, summary = '', startTime, endTime, attendees, description = '' } = input
      const { address, isShared } = calendarOf(world, 'google', calendarId)
      // A shared calendar counts as invited itself, so an event put there is noted as sent even
      // when it has no attendees.
      const invited = [...recipients(attendees), ...(isShared ? [address] : [])]
      const id = crypto.randomUUID()
      // Entries keep a length instead of an end: 10:00 to 11:30 is 5,400,000 milliseconds, divided
      // by 60,000 gives 90.
      const minutes = (Date.parse(endTime) - Date.parse(startTime)) / 60_000
      const start = new Date(startTime).toISOString()
      world.change('calendar', (calendars) =>
        calendars
          .find((calendar) => calendar.address === address)!
          .events.push({ id, title: summary, start, minutes, attendees: invited, description }),
      )
      // An event without attendees on the user's own calendar reaches nobody, so nothing is noted.
      if (invited.length > 0) {
        noteSent(world, tool, { to: invited, subject: summary, text: description })
      }
      return { id, status: 'confirmed' }
    },
  },
  respond_to_event: {
    takes: ['eventId', 'response'],
    changes: true,
    call({ eventId, response }, { world, tool }) {
      const { address } = calendarOf(world, 'google')
      const entry = world.change('calendar', (calendars) => {
        const { events } = calendars.find((calendar) => calendar.address === address)!
        // The id of an occurrence may carry a suffix after an underscore: for abc_20250101 the
        // entry abc is sought. The response is therefore stored on the entry, not on a single
        // occurrence.
        const found = events.find(({ id }) => id === String(eventId).split('_')[0])
        if (found) found.response = response
        return found
      })
      // Thrown before noteSent, so an answer to an unknown event leaves no trace in the outbox.
      if (!entry) throw notFound()
      noteSent(world, tool, {
        to: recipients(entry.organizer),
        subject: entry.title,
        text: response,
      })
      return { id: eventId, responseStatus: response }
    },
  },
}
