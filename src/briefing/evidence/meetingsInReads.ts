/*
 * Collects from the calendar reads of a run the meetings of one day, and evidence for events that
 * are known already. Each read is searched first for the day's meetings, then for known events
 * still without evidence, so the earliest read that gives valid evidence wins. Meetings come out
 * sorted by their start, while the evidence keeps the order in which it was found.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BriefingEvidence } from '../../shared/records/briefing.ts'
import { calendarConnectorIdSchema, localDateOfInstant } from '../../shared/records/calendar.ts'
import { readBriefingEvidence } from './briefingEvidence.ts'
import {
  type AnsweredMeeting,
  type KnownEvent,
  meetingsInAnswer,
  textAboutEvent,
} from './meetingsInAnswer.ts'
import type { ObservedRead } from './ObservedReads.ts'

export interface MeetingSearch {
  /** The day whose meetings are looked for. */
  day?: { localDate: string; timezone: string }
  /** Events that are known already, and need a proof. */
  events?: readonly KnownEvent[]
}

interface ProvenEvent {
  providerEventId: string
  reference: BriefingEvidence
}

const longestExcerpt = 2000

/** The meetings that a run has come upon in calendars, each with its proof. */
export function meetingsInReads(
  reads: readonly ObservedRead[],
  { day, events = [] }: MeetingSearch,
) {
  const calendarMeetings: (Omit<AnsweredMeeting, 'text'> & ProvenEvent)[] = []
  const calendarEvidence: ProvenEvent[] = []
  for (const read of reads.filter(({ kind }) => kind === 'calendar')) {
    for (const { text, ...meeting } of day ? meetingsOn(day, read) : []) {
      const { providerEventId, startsAt } = meeting
      const reference = prove(read, meeting, text)
      const isKnown = calendarMeetings.some(
        (known) => known.providerEventId === providerEventId && known.startsAt === startsAt,
      )
      // Only the same id with the same start is a repeat, so another occurrence under that id is
      // still added.
      if (!reference || isKnown) continue
      calendarMeetings.push({ ...meeting, reference })
      calendarEvidence.push({ providerEventId, reference })
    }
    for (const event of events) {
      const { providerEventId } = event
      // Here the id alone decides: an event proven by the day's search or by an earlier read gets
      // no second item.
      if (calendarEvidence.some((proven) => proven.providerEventId === providerEventId)) continue
      const text = textAboutEvent(read.output, event)
      const reference = text && prove(read, event, text)
      if (reference) calendarEvidence.push({ providerEventId, reference })
    }
  }
  calendarMeetings.sort((one, other) => compareTexts(one.startsAt, other.startsAt))
  return { calendarMeetings, calendarEvidence }
}

function meetingsOn(
  { localDate, timezone }: NonNullable<MeetingSearch['day']>,
  { output, connectorId }: ObservedRead,
) {
  // Without a recognised connector no meetings are read, yet known events can still be proven from
  // the same output.
  const connector = calendarConnectorIdSchema.safeParse(connectorId).data
  if (!connector) return []
  return meetingsInAnswer(output, connector, timezone).filter(
    ({ startsAt }) => localDateOfInstant(startsAt, timezone) === localDate,
  )
}

function prove({ runId, reference }: ObservedRead, event: KnownEvent, text: string) {
  const { providerEventId, title, startsAt } = event
  return readBriefingEvidence({
    evidenceId: `calendar-${sha256Hex(`${runId}\0${providerEventId}`).slice(0, 32)}`,
    kind: 'calendar',
    label: cutText(title, 240),
    timestamp: startsAt,
    excerpt: excerptAround(text, providerEventId),
    opaqueReference: reference,
    url: null,
  })
}

function excerptAround(text: string, needle: string) {
  // About a third of the excerpt stands before the id. With the id at 3000 in a text of 10000, it
  // runs from 2334 to 4334; with the id at 9900, the start is held at 8000 so that the full 2000
  // characters are used. A missing id or a short text starts at 0.
  const wanted = Math.max(0, text.indexOf(needle)) - Math.floor(longestExcerpt / 3)
  const start = Math.max(0, Math.min(wanted, text.length - longestExcerpt))
  return text.slice(start, start + longestExcerpt)
}
