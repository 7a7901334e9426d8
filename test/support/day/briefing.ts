/*
 * Answers the briefing channels from fixed texts joined to events of the invented calendar.
 * Evidence and meetings are put together once, when the module loads. A request for a date then
 * wraps the meetings of that date in a snapshot, or gets none if the date is neither near nor
 * listed. No request changes anything here, so one constant can serve several answer tables.
 */
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../../../src/shared/records/briefing.ts'
import type { Answers } from '../AnswerTable.ts'
import { events } from './calendar.ts'
import { at, digest, timezone } from './facts.ts'

/**
 * The fingerprint is taken from the excerpt alone, so it changes with the quoted words but not
 * with the label or time. The reference joins kind and id, as in "mail:loan-offer".
 */
const source = (
  evidenceId: string,
  kind: BriefingEvidence['kind'],
  label: string,
  time: string,
  excerpt: string,
  url: string | null = null,
): BriefingEvidence => ({
  evidenceId,
  kind,
  label,
  excerpt,
  url,
  timestamp: at(time),
  fingerprint: digest(excerpt),
  opaqueReference: `${kind}:${evidenceId}`,
})

/**
 * The ids are used again in the evidenceIds of the meetings and, in square brackets, inside their
 * markdown. Whoever renames one has to change it in these places too. The whole list goes into
 * each snapshot, even one without meetings.
 */
const evidence = [
  source(
    'loan-offer',
    'mail',
    'Clara Lindqvist: Re: Odense hall',
    'today-3 15:27',
    'we can offer 6 million over 15 years at 4.1 %, if the board decides this month.',
  ),
  source(
    'plan-odense',
    'memory',
    'Odense hall',
    'today-8 09:00',
    'Building 6.1 million, machines 2.3 million, reserve 0.8 million.',
  ),
  source(
    'sundbank',
    'public',
    'Sundbank: half-year report',
    'today-20 08:00',
    'Loans to manufacturers grew by 9 %.',
    'https://sundbank.example/reports/half-year',
  ),
  source(
    'complaint',
    'mail',
    'Farid Haddad: Customer complaint',
    'today-1 11:30',
    '40 of the 180 chairs wobble. We replace them next week at our cost, about 9,000.',
  ),
  source(
    'astoria-order',
    'meeting-note',
    'Hotel Astoria: order',
    'today-70 14:00',
    'They plan two more houses next year, with 400 chairs.',
  ),
  source(
    'two-floors',
    'mail',
    'Ben Ortiz: Re: Odense hall',
    'today 07:48',
    'could you confirm the two floors by tomorrow noon?',
  ),
]

/**
 * Takes ids, times, place and attendees from the calendar event with this title, so that briefing
 * and calendar agree. The title must therefore match an event of the story letter by letter.
 */
function meeting(
  title: string,
  date: string,
  summary: string,
  briefMarkdown: string,
  evidenceIds: string[],
): BriefingMeeting {
  // An event with a time starts at an instant in UTC, so the wanted day is brought to UTC as well
  // before the dates are compared. Noon keeps its date in zones less than twelve hours from UTC:
  // 12:00 in a zone two hours ahead is 10:00 UTC, whereas midnight there would be 22:00 of the day
  // before.
  const isMeant = (event: (typeof events)[number]) =>
    event.title === title &&
    event.start.startsWith(new Date(at(`${date} 12:00`)).toISOString().slice(0, 10))
  // If the title isn't found on that day, the first event of the same title stands in, whatever
  // its date. If there is none at all, reading its key below throws while the module loads.
  const event = events.find(isMeant) ?? events.find((each) => each.title === title)!
  return {
    meetingId: event.eventKey,
    providerEventId: event.providerEventId,
    calendarSource: { accountId: event.accountId, calendarId: event.calendarId },
    startsAt: event.start,
    endsAt: event.end,
    title,
    location: event.location,
    attendees: event.attendees,
    summary,
    briefMarkdown,
    evidenceIds,
    preparation: {
      inputFingerprint: digest(title),
      scopeFingerprint: digest(date),
      preparedAt: at('today 06:04'),
      checkedAt: at('today 06:08'),
      status: 'ready',
    },
  }
}

/**
 * Keyed by local date, in the form in which a request names it.
 */
const days: Record<string, BriefingMeeting[]> = {
  [at('today')]: [
    meeting(
      'Call with Clara Lindqvist about the loan',
      'today',
      'Clara offers 6 million over 15 years at 4.1 %. The offer needs a decision of the board this month.',
      '## What it is about\n\nThe loan for the hall in Odense. Clara needs **the date of the board decision**.\n\n## Where you stand\n\n- Building and machines cost 8.4 million; the offer covers 6. [loan-offer] [plan-odense]\n- The offer holds until the end of next week. [loan-offer]\n\n## Worth asking\n\n- Can the reserve of 0.8 million be part of the loan?\n- What happens if the board decides a week later?',
      ['loan-offer', 'plan-odense', 'sundbank'],
    ),
    meeting(
      'Visit from Hotel Astoria',
      'today',
      'Ms Keller comes about 40 wobbling chairs. The hotel plans two more houses.',
      '## What it is about\n\n40 of 180 chairs wobble. They are replaced next week at our cost.\n\n## Worth knowing\n\nMs Keller hoped for **a call from you** before. Two more houses with 400 chairs are planned for next year.',
      ['complaint', 'astoria-order'],
    ),
  ],
  [at('today+1')]: [
    meeting(
      'Ben Ortiz: two floors or one',
      'today+1',
      'Ben needs your choice by noon. Two floors cost 900,000 more and leave room for the second line.',
      '## What it is about\n\nThe town wants the application before the summer break. The engineers begin once you have chosen.',
      ['two-floors', 'plan-odense'],
    ),
  ],
}

const snapshotOf = (localDate: string, meetings: BriefingMeeting[]): BriefingSnapshot => ({
  schemaVersion: 1,
  snapshotId: `briefing-${localDate}`,
  localDate,
  timezone,
  profile: 'operational',
  generatedAt: at('today 06:08'),
  checkedAt: at('today 06:08'),
  sourceCutoff: at('today 06:00'),
  calendarCoverageComplete: true,
  status: 'completed',
  revision: digest(localDate),
  meetings,
  coverage: {
    accountScope: 'all-authorized',
    sourceKinds: ['calendar', 'mail', 'memory', 'public'],
    missingSources: [],
    publicResearchAttempted: true,
    publicResearchAvailable: true,
  },
  evidence,
})

export const briefingAnswers: Answers = {
  'briefing.get': ({ localDate }) => {
    // Dates written as year, month and day sort as text in the order of time, so plain comparison
    // is enough. Today and the six days after it count.
    const isAhead = localDate >= at('today') && localDate <= at('today+6')
    // A day ahead without meetings is still prepared: today+3 gets a snapshot with an empty list,
    // while today+9 gets null and a message.
    const isPrepared = isAhead || days[localDate] !== undefined
    return {
      localDate,
      snapshot: isPrepared ? snapshotOf(localDate, days[localDate] ?? []) : null,
      freshness: isPrepared ? 'current' : 'missing',
      latestRoutineState: 'completed',
      latestRoutineOccurrenceId: 'briefing-run',
      canRefresh: isAhead,
      readOnly: !isAhead,
      message: isPrepared ? null : 'There is no briefing for this day.',
    }
  },
  'briefing.evidence': ({ evidenceId }) => evidence.find((item) => item.evidenceId === evidenceId)!,
  'briefing.viewed': { recorded: true },
}
