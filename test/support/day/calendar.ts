/*
 * Turns the two calendars of the story into events as the window knows them, and answers the
 * calendar channels from them. The events are worked out once at loading, and other answers of the
 * day look up their meetings in the same list. A request only filters it by range, while today,
 * the week and the freshness are worked out anew.
 */
import {
  type CalendarEvent,
  type CalendarRange,
  overlapsRange,
} from '../../../src/shared/records/calendar.ts'
import {
  type Calendar,
  completeEvents,
  occurrencesBetween,
} from '../../agents/sources/calendars.ts'
import { tellStory } from '../../agents/story/story.ts'
import type { Answers } from '../AnswerTable.ts'
import { at, digest, timezone } from './facts.ts'

/**
 * The order matters: the accounts below are listed in the same one and are found by index.
 */
const [work, museum] = tellStory().calendar as [Calendar, Calendar]

const accounts = [
  {
    accountId: 'google-anna',
    identityKey: 'google-anna',
    connectorId: 'google-calendar' as const,
    label: 'Google Calendar',
    address: work.address,
    role: 'work' as const,
  },
  {
    accountId: 'outlook-anna',
    identityKey: 'outlook-anna',
    connectorId: 'microsoft-calendar' as const,
    label: 'Outlook Calendar',
    address: museum.address,
    role: 'personal' as const,
  },
]

/** All that both calendars hold around today. */
export const events: CalendarEvent[] = [work, museum].flatMap(eventsOf)

/**
 * Runs while the module loads, so the accounts have to be defined above the events.
 */
function eventsOf(calendar: Calendar, index: number): CalendarEvent[] {
  const complete = { ...calendar, events: completeEvents(calendar) }
  // Repeating entries need bounds. Outside these sixty days on either side a request finds no
  // occurrences that lie wholly beyond them.
  const [from, to] = [new Date(at('today-60 00:00')), new Date(at('today+60 00:00'))]
  const { accountId } = accounts[index]!
  return occurrencesBetween(complete, from, to)
    .filter(({ isCancelled, entry }) => !isCancelled && entry.response !== 'declined')
    .map(({ id, entry, start, end, isWholeDay, seriesId }) => {
      // A whole day becomes a plain date without a zone, so that it can't slip to a neighbouring
      // day; other times become instants in UTC.
      const time = (moment: typeof start) =>
        isWholeDay ? moment.toPlainDate().toString() : moment.toInstant().toString()
      // The account is part of the key, so equal ids in both calendars stay apart. Of the 64
      // hexadecimal digits the first 32 are kept.
      return {
        eventKey: digest(`${accountId} ${id}`).slice(0, 32),
        accountId,
        calendarId: calendar.address,
        providerEventId: id,
        title: entry.title,
        description: entry.description,
        allDay: isWholeDay,
        start: time(start),
        end: time(end),
        timezone,
        location: entry.location ?? null,
        attendees: entry.attendees ?? [],
        joinUrl: entry.link ?? null,
        openUrl: `https://calendar.example/event/${id}`,
        recurring: seriesId !== null,
      }
    })
}

export const calendarAnswers: Answers = {
  'calendar.get': (range: CalendarRange) => ({
    range,
    timezone,
    today: at('today'),
    events: events.filter(overlapsRange(range, timezone)),
    accounts: accounts.map((account) => ({
      ...account,
      freshness: 'current' as const,
      refreshedAt: new Date(Date.now() - 240_000).toISOString(),
      issue: null,
    })),
  }),
  'calendar.open': { opened: true },
  'dashboard.context.get': () => ({
    localDate: at('today'),
    weekStart: at('monday'),
    weekEnd: at('sunday'),
    nextDateBoundaryAt: at('today+1 00:00'),
  }),
}
