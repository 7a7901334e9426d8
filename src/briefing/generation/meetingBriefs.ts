/*
 * Prepares what surrounds a written brief. It ranks evidence for the prompt, computes the
 * fingerprint that tells whether a brief is out of date, and joins a model's text to the
 * calendar's facts. When research fails, it builds a brief from memory, or a placeholder if memory
 * has nothing. Ranking and fallback share the same keywords, taken from attendees and title.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type BriefingEvidence,
  type BriefingEvidenceKind,
  type BriefingMeeting,
  briefingMeetingSchema,
} from '../../shared/records/briefing.ts'
import type { MeetingIdentity } from './briefingPrompts.ts'

const mostEvidence = 32

/** What is worth telling the model before it looks for more, the best first. */
export function rankMeetingEvidence(
  evidence: readonly BriefingEvidence[],
  meeting: Pick<MeetingIdentity, 'attendees' | 'attendeeNames' | 'title' | 'evidenceIds'>,
) {
  const keywords = keywordsOf(meeting)
  const scored = evidence.map((item) => ({ item, score: scoreOf(item, keywords, meeting) }))
  // Only items that scored on their own feed this text. Those lifted by it in the next step lift
  // no others, so relevance spreads one step and no further.
  const about = scored
    .filter(({ score }) => score > 0)
    .map(({ item }) => item.excerpt.toLowerCase())
    .join('\n')
  // The 12 places such an item below a keyword in a label (20) and above a single one in an
  // excerpt (4).
  return scored
    .map(({ item, score }) => ({ item, score: score || (isNamedIn(item, about) ? 12 : 0) }))
    .filter(({ score }) => score > 0)
    .sort(
      (one, other) =>
        other.score - one.score || compareTexts(other.item.timestamp, one.item.timestamp),
    )
    .slice(0, mostEvidence)
    .map(({ item }) => item)
}

function scoreOf(
  item: BriefingEvidence,
  keywords: readonly string[],
  { evidenceIds, attendeeNames = {} }: Pick<MeetingIdentity, 'evidenceIds' | 'attendeeNames'>,
) {
  // The memory may know somebody by name, whom the calendar lists by an address.
  const isPerson = Object.values(attendeeNames).some(isSameText(item.label))
  // A public item with one keyword in both label and excerpt gets 20 + 4 + 40 = 64. Without a
  // match it gets no bonus for being public. The 1000 is meant to lift cited items above the rest.
  const found = keywordScore(item, keywords) + (isPerson ? 40 : 0)
  const cited = evidenceIds.includes(item.evidenceId) ? 1000 : 0
  return cited + found + (found > 0 && item.kind === 'public' ? 40 : 0)
}

const isSameText = (one: string) => (other: string) => one.toLowerCase() === other.toLowerCase()

/**
 * Words match inside longer ones too, and count once per field however often they occur.
 */
function keywordScore({ label, excerpt }: BriefingEvidence, keywords: readonly string[]) {
  const [title, text] = [label.toLowerCase(), excerpt.toLowerCase()]
  return keywords.reduce(
    (score, word) => score + (title.includes(word) ? 20 : 0) + (text.includes(word) ? 4 : 0),
    0,
  )
}

/** The company of somebody who takes part, for instance. */
function isNamedIn({ label }: BriefingEvidence, text: string) {
  // Very short labels would turn up by chance inside other words.
  return label.length >= 4 && text.includes(label.toLowerCase())
}

function keywordsOf({ attendees, title }: Pick<MeetingIdentity, 'attendees' | 'title'>) {
  const words = [...attendees, title]
    .join(' ')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}@.]+/u)
  return [...new Set(words)].filter((word) => word.length >= 3 && !commonWords.has(word))
}

const commonWords = new Set('with from meeting call zoom intro review the and'.split(' '))

/**
 * Changes when a brief has to be written anew: with the meeting, its words in the calendar, and what
 * the memory says. New mail and web pages are looked at in another way.
 */
export function meetingInputFingerprint(
  meeting: MeetingIdentity,
  evidence: readonly BriefingEvidence[],
  scope: string,
) {
  // Calendar items count only when the meeting cites them, and without their reference, so a new
  // reference to the same words changes nothing.
  const sources = evidence
    .filter(({ kind }) => kind !== 'public' && kind !== 'mail')
    .filter(
      ({ kind, evidenceId }) => kind !== 'calendar' || meeting.evidenceIds.includes(evidenceId),
    )
    .map(({ kind, excerpt, opaqueReference }) =>
      JSON.stringify(kind === 'calendar' ? [kind, excerpt] : [kind, opaqueReference, excerpt]),
    )
  // Times are brought to UTC, and attendees and sources are sorted, so another offset or order
  // gives the same hash. An unreadable time throws. Any change to the shape of this object changes
  // every fingerprint.
  return sha256Hex(
    JSON.stringify({
      scope,
      event: meeting.providerEventId,
      source: meeting.calendarSource ?? null,
      start: new Date(meeting.startsAt).toISOString(),
      end: new Date(meeting.endsAt).toISOString(),
      title: meeting.title,
      location: meeting.location,
      attendees: meeting.attendees.map((attendee) => attendee.toLowerCase().trim()).sort(),
      sources: sources.sort(),
    }),
  )
}

type Brief = Pick<BriefingMeeting, 'summary' | 'briefMarkdown' | 'evidenceIds' | 'preparation'>

/** The brief under the meeting as the calendar has it. A model may have changed anything of that. */
export function adoptMeetingIdentity(
  meeting: MeetingIdentity,
  { summary, briefMarkdown, evidenceIds, preparation }: Brief,
  known: readonly BriefingEvidence[],
): BriefingMeeting {
  // Ids the model cites are dropped unless they belong to known evidence. The meeting's own come
  // first, so the cut at 100 takes cited ones before them.
  const ids = new Set(known.map(({ evidenceId }) => evidenceId))
  const cited = evidenceIds.filter((id) => ids.has(id))
  return briefingMeetingSchema.parse({
    ...meeting,
    summary,
    briefMarkdown,
    evidenceIds: [...new Set([...meeting.evidenceIds, ...cited])].slice(0, 100),
    ...(preparation && { preparation }),
  })
}

const ownKinds: BriefingEvidenceKind[] = ['memory', 'meeting-note', 'transcript', 'obligation']

/** What the memory knows, for a meeting that could not be researched. */
export function fallbackBrief(
  meeting: MeetingIdentity,
  evidence: readonly BriefingEvidence[],
): BriefingMeeting {
  const keywords = keywordsOf(meeting)
  // Takes the first four matches in the order given, not the best four.
  const known = evidence
    .filter((item) => ownKinds.includes(item.kind) && keywordScore(item, keywords) > 0)
    .slice(0, 4)
  if (!known.length) return placeholderMeeting(meeting)
  const parts = known.map(({ label, excerpt }) => `### ${label}\n\n${excerpt}`)
  const brief = {
    summary: 'Existing memory is available for this meeting.',
    briefMarkdown: ['## Existing context', ...parts].join('\n\n'),
    evidenceIds: known.map(({ evidenceId }) => evidenceId),
  }
  return adoptMeetingIdentity(meeting, brief, known)
}

/**
 * Keeps the meeting's own evidence ids, as no brief adds any.
 */
function placeholderMeeting(meeting: MeetingIdentity): BriefingMeeting {
  return {
    ...meeting,
    summary: "Detailed preparation isn't available yet.",
    briefMarkdown:
      'This meeting is confirmed on your calendar, but its briefing could not be prepared.',
  }
}
