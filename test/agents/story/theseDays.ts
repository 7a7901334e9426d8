/*
 * Holds the part of the story that is written by hand: mails, events and files whose facts refer
 * to each other. `tellStory` joins them with the ordinary days, which leave out today-3 to today+9
 * so that nothing made up falls between these. Times are relative to today, so a change to one
 * often needs a look at the others, and at words such as "tomorrow" in the texts. The functions
 * build new lists at each call, while `files` and `boardDinner` are single objects that all
 * callers share.
 */
import type { CalendarEntry } from '../sources/calendars.ts'
import type { DriveFile } from '../sources/drive.ts'
import type { MailEntry } from '../sources/mailbox.ts'
import { anna, ben, clara, david, emma, farid, grete } from './people.ts'

/**
 * Stands in both `workEvents` and `museumEvents` as the very same object, so that title, time and
 * guests cannot drift apart. Its guests include both of her addresses, one for each calendar.
 */
const boardDinner: CalendarEntry = {
  title: 'Dinner with the museum board',
  start: 'today+2 19:00',
  minutes: 150,
  organizer: grete,
  attendees: [anna, 'anna@harbour-museum.example'],
  location: 'Restaurant Kajen',
}

/** What lies in Anna's drive. */
export const files: DriveFile[] = [
  {
    id: 'plan-odense',
    name: 'Odense hall: floor plan and costs',
    owner: ben,
    type: 'application/vnd.google-apps.document',
    text: 'Two floors, 3,400 m². Building 6.1 million, machines 2.3 million, reserve 0.8 million. The permit is expected within eight weeks of the application.',
  },
  {
    id: 'board-deck',
    name: 'Board meeting: draft slides',
    owner: emma,
    type: 'application/vnd.google-apps.presentation',
    text: 'Orders +7 %. Margin 11.2 %, last year 12.9 %. Decisions: Odense hall, second shift, successor of the head of sales.',
  },
]

/** What her work's mailbox has got in the last days: all that waits for her. */
export function workMail(): MailEntry[] {
  // The list is not in order of time: this morning's mail about the hall stands before
  // yesterday's. Entries without `from` are her own. Several facts span more than one entry. She
  // promised two slots "by tomorrow" at today-2, so they were due yesterday, and no later mail
  // here sends them. The bank's offer from today-3 depends on a decision of the board, which meets
  // at today+9. The floors are to be confirmed by noon tomorrow, and the architect's meeting is at
  // 10:00 that day. A new mail can easily settle one of these by accident.
  return [
    {
      at: 'today-9 10:12',
      from: ben,
      subject: 'Odense hall',
      text: 'Dear Anna, the town would like our application before the summer break. We need your choice between one and two floors for that. Two floors cost 900,000 more, but leave room for the second line. Regards, Ben',
    },
    {
      at: 'today-8 08:40',
      to: [ben],
      subject: 'Re: Odense hall',
      text: 'Thank you, Ben. I lean towards two floors. Emma will check what the bank says.',
    },
    {
      at: 'today-3 15:27',
      from: clara,
      to: [anna],
      cc: [emma],
      subject: 'Re: Odense hall',
      text: 'Dear Anna, dear Emma, we can offer 6 million over 15 years at 4.1 %, if the board decides this month. The offer holds until the end of next week. Best regards, Clara',
    },
    {
      at: 'today 07:48',
      from: ben,
      subject: 'Re: Odense hall',
      text: 'Good morning Anna, could you confirm the two floors by tomorrow noon? The engineers begin right after that, and a later change would cost us three weeks. Ben',
      unread: true,
    },
    {
      at: 'today-1 18:05',
      from: emma,
      subject: 'Slides for the board',
      text: 'Hi Anna, the draft is in Drive. Two things I need from you: your sentence on the margin, and whether we name a date for the second shift. Tonight would be perfect. Emma',
      unread: true,
      attachments: [{ name: 'board-draft.pdf', type: 'application/pdf' }],
    },
    {
      at: 'today-1 11:30',
      from: farid,
      subject: 'Customer complaint: Hotel Astoria',
      text: 'Anna, 40 of the 180 chairs wobble. We replace them next week at our cost, about 9,000. Their manager, Ms Keller, would appreciate a call from you. Her number is +45 5550 0142. Farid',
      unread: true,
    },
    {
      at: 'today-2 09:15',
      from: david,
      subject: 'Head of sales: three candidates',
      text: 'Hello Anna, we have three good people. I would like you to meet two of them: Ida Maas (strong in hotels) and Tom Reiter (built up France). Could you give me two slots of 45 minutes next week? David',
    },
    {
      at: 'today-2 16:44',
      to: [david],
      subject: 'Re: Head of sales: three candidates',
      text: 'Yes. I will send you two slots by tomorrow.',
    },
    {
      at: 'today-1 06:30',
      from: 'Timber Weekly <news@timber-weekly.example>',
      subject: 'Oak prices fall for the third month',
      html: '<h1>Oak prices fall</h1><p>Oak is 6 % cheaper than in spring. Beech stays level.</p><p><a href="https://timber-weekly.example/unsubscribe">Unsubscribe</a></p>',
    },
    {
      at: 'today 06:31',
      from: 'Nordic Rail <tickets@nordic-rail.example>',
      subject: 'Your ticket to Copenhagen',
      text: 'Departure 07:12 from platform 3, arrival 09:48. Coach 4, seat 61. Booking QX7T2.',
    },
    {
      at: 'today-5 13:00',
      from: 'Account Security <security@birkh0lm.example>',
      subject: 'Your mailbox is almost full',
      text: 'Your mailbox will be closed today. Sign in here to keep it: http://birkh0lm.example/login',
      folder: 'spam',
    },
  ]
}

/**
 * What the museum's mailbox holds, apart from odd cases. Its one mail asks for an answer at the
 * dinner, which is `boardDinner` at today+2.
 */
export function museumMail(): MailEntry[] {
  return [
    {
      at: 'today-1 20:10',
      from: grete,
      subject: 'Sponsors for the boat hall',
      text: 'Dear Anna, would Birkholm give the benches for the boat hall? The opening is in ten weeks. Could you tell us at the dinner? Warmly, Grete',
      unread: true,
    },
  ]
}

/** Yesterday and the next nine days. */
export function workEvents(): CalendarEntry[] {
  // Both the leadership meeting and the board meeting take this same array as their guests.
  const team = [anna, david, emma, farid]
  // Shortens the entries below to title, start and whatever else they need. `more` is spread last,
  // so a title or start given there would win over the first two arguments.
  const day = (title: string, start: string, more: Partial<CalendarEntry> = {}) => ({
    title,
    start,
    ...more,
  })
  // The weekly meeting starts at monday-21 and has 12 dates, so the last is monday+56. Keys in
  // `moved` and `cancelled` name dates of that series in steps of seven days: monday+7 is the
  // fifth and monday+14 the sixth. A new first day has to keep them on such steps. Entries such as
  // Copenhagen and the birthday give a day without a time. The declined webinar and the cancelled
  // tour are there as well, so whoever reads this list cannot take each entry as time that she
  // spends.
  return [
    day('Leadership meeting', 'monday-21 09:00', {
      minutes: 60,
      attendees: team,
      location: 'Room Oak',
      repeats: {
        every: 'week',
        times: 12,
        moved: { 'monday+7': 'tuesday+7 08:30' },
        cancelled: ['monday+14'],
      },
    }),
    day('Emma: numbers', 'today 08:30', { attendees: [anna, emma] }),
    day('Call with Clara Lindqvist about the loan', 'today 11:00', {
      organizer: clara,
      attendees: [anna, emma],
      link: 'https://meet.google.com/abc-defg-hij',
      description: 'Terms of the loan for Odense. Clara needs the date of the board decision.',
    }),
    // Both want her at the same time.
    day('Farid: machines for the second line', 'today 11:15', {
      minutes: 45,
      organizer: farid,
      attendees: [anna, farid],
      location: 'Workshop',
    }),
    day('Focus: sentence on the margin', 'today 13:00', { minutes: 60, kind: 'focusTime' }),
    day('Visit from Hotel Astoria', 'today 15:30', {
      minutes: 45,
      organizer: farid,
      attendees: [anna, farid, 'Ms Keller <keller@hotel-astoria.example>'],
    }),
    day('Ben Ortiz: two floors or one', 'today+1 10:00', { organizer: ben, attendees: [anna] }),
    day('Dentist', 'today+1 16:30', { isPrivate: true }),
    day('Webinar: wood dust rules', 'today+1 14:00', {
      organizer: 'Guild <events@guild.example>',
      attendees: [anna],
      response: 'declined',
    }),
    boardDinner,
    day('Copenhagen', 'today+4', { location: 'Copenhagen' }),
    day('Furniture fair: meeting with buyers', 'today+4 11:00', { minutes: 180 }),
    day('Board meeting', 'today+9 09:00', { minutes: 240, attendees: team, location: 'Room Elm' }),
    day('Tour for apprentices', 'today+2 09:00', { cancelled: true, organizer: david }),
    day("Emma's birthday", 'today+3', { kind: 'birthday' }),
  ]
}

/** The same invitation has reached both of her accounts. */
export function museumEvents(): CalendarEntry[] {
  // The board meets on the evening of today+8, and her own company's board on the next morning.
  return [
    boardDinner,
    { title: 'Museum board', start: 'today+8 17:00', minutes: 90, organizer: grete },
  ]
}
