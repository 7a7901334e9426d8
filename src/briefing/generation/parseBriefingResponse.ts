/*
 * Turns a model's loosely shaped answer into evidence and meetings that fit the record schemas.
 * The answer can first pass through normalizeBriefingCitations, which fills in empty citation
 * lists and otherwise hands it on as it came; parseBriefingResponse then cleans and checks each
 * item by itself. An answer that is no object, or has none of the content fields, throws, while a
 * bad item is dropped and counted in partialReason. Both read evidence with the same item parser,
 * so a malformed item neither counts as known nor gets returned.
 */
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type BriefingEvidence,
  type BriefingMeeting,
  briefingMeetingSchema,
  CalendarEventLimits,
} from '../../shared/records/briefing.ts'
import { readBriefingEvidence } from '../evidence/briefingEvidence.ts'
import { briefSectionsMarkdown, summaryFromMarkdown } from './briefSections.ts'
import { cleanBriefingText, cleanBriefingTexts, joinReasons } from './cleanBriefingText.ts'

const mostEvidence = 200
const mostMeetings = 50

interface BriefingResponse {
  evidence: BriefingEvidence[]
  meetings: BriefingMeeting[]
  partialReason: string | null
}

/** What is of use in a model's answer. Items that can't be read cost only themselves. */
export function parseBriefingResponse(answer: unknown): BriefingResponse {
  const fields = asMap(answer)
  if (!fields) throw refused('was not a JSON object.')
  // The presence of one field is enough, whatever its value: { meetings: null } passes and gives
  // two empty lists.
  if (!contentFields.some((name) => Object.hasOwn(fields, name))) {
    throw refused('did not contain briefing content.')
  }
  // The limits apply before parsing, so the surplus isn't counted as lost: of 60 briefs, 50 are
  // parsed and the other 10 go unmentioned.
  const items = listOf(fields.additionalEvidence).slice(0, mostEvidence)
  const briefs = listOf(fields.meetings).slice(0, mostMeetings)
  const evidence = items.map(parseGeneratedEvidence).filter((item) => item !== undefined)
  const meetings = briefs.map(parseGeneratedMeeting).filter((item) => item !== undefined)
  // With 3 items and 2 briefs given, of which 2 and 2 can be read, this is 5 - 2 - 2 = 1, and the
  // reason says "1 malformed generated item was omitted."
  const lost = items.length + briefs.length - evidence.length - meetings.length
  const were = lost === 1 ? 'item was' : 'items were'
  const loss = lost ? `${lost} malformed generated ${were} omitted.` : null
  const reason = cleanBriefingText(fields.partialReason, 500)
  return { evidence, meetings, partialReason: joinReasons([reason, loss]) }
}

const contentFields = ['additionalEvidence', 'meetings', 'partialReason']

function refused(why: string) {
  return new ProductError('validation-failed', `The Daily Briefing response ${why}`)
}

/** Models cite in the text and forget the list: it is filled in when every citation is known. */
export function normalizeBriefingCitations(answer: unknown, known: readonly BriefingEvidence[]) {
  const fields = asMap(answer)
  if (!fields || !Array.isArray(fields.meetings)) return answer
  const items = listOf(fields.additionalEvidence).map(parseGeneratedEvidence)
  // An unreadable item adds undefined to the set, which matches no citation because those are
  // strings.
  const ids = new Set([...known, ...items].map((item) => item?.evidenceId))
  return {
    ...fields,
    meetings: fields.meetings.map((given) => {
      const meeting = asMap(given)
      const { briefMarkdown, evidenceIds } = meeting ?? {}
      // A list that the model did give is kept, even if the text cites more. What isn't a meeting
      // goes back as it came, so that parseBriefingResponse can still count it.
      if (typeof briefMarkdown !== 'string' || listOf(evidenceIds).length) return given
      const cited = [...new Set(citationsIn(briefMarkdown))]
      // All or nothing: a text citing [a] and [b] with only a known gets no list. The length is
      // checked because every() also holds for an empty array.
      const isKnown = cited.length > 0 && cited.every((id) => ids.has(id))
      return isKnown ? { ...meeting, evidenceIds: cited } : given
    }),
  }
}

/**
 * Takes whatever stands between two brackets on one line: "[m1]" gives m1. The text of a Markdown
 * link is taken too, and unless it is a known id it keeps the list from being filled in.
 */
function citationsIn(markdown: string) {
  return [...markdown.matchAll(/\[([^[\]\n]+)\]/g)].map(([, id]) => id!)
}

/** The kinds that a run can find itself. */
const foundKinds = ['calendar', 'mail', 'public']

function parseGeneratedEvidence(value: unknown) {
  const { kind, ...item } = asMap(value) ?? {}
  if (!foundKinds.some((found) => found === kind)) return undefined
  // Null means that the kind carries no link, so a url given for mail or calendar is discarded.
  // Undefined means that a public item has no usable one, and that drops the item.
  const url = kind === 'public' ? cleanBriefingText(item.url, 2048) : null
  if (url === undefined) return undefined
  return readBriefingEvidence({
    kind,
    evidenceId: cleanBriefingText(item.evidenceId, 200),
    label: cleanBriefingText(item.label, 240),
    timestamp: cleanBriefingText(item.timestamp, 100),
    excerpt: cleanExcerpt(item.excerpt),
    opaqueReference: cleanBriefingText(item.opaqueReference, 1000),
    url,
  })
}

/** An excerpt is compared with its source, which may be written in letters that NFKC replaces. */
function cleanExcerpt(value: unknown) {
  const text = typeof value === 'string' ? value.trim().slice(0, 2000) : undefined
  // The cleaned text only decides whether there is an excerpt at all; what is returned is the
  // model's own spelling, trimmed and cut.
  return cleanBriefingText(text, 2000) && text
}

function parseGeneratedMeeting(value: unknown): BriefingMeeting | undefined {
  const item = asMap(value)
  if (!item) return undefined
  const providerEventId = cleanBriefingText(item.providerEventId, 1000)
  const startsAt = cleanBriefingText(item.startsAt, 100)
  const title = cleanBriefingText(item.title, CalendarEventLimits.title) ?? 'External meeting'
  const markdown = cleanBriefingText(item.briefMarkdown, 24_000) ?? briefSectionsMarkdown(item)
  // The first usable text wins. If there is neither a brief nor sections to build one from, the
  // summary below also becomes the brief.
  const summary =
    cleanBriefingText(item.summary, 2000) ??
    cleanBriefingText(item.purpose, 2000) ??
    (markdown && summaryFromMarkdown(markdown)) ??
    `Preparation for ${title}.`
  // A failed check leaves data undefined, which the caller counts as lost. A missing meetingId is
  // derived from event and start, so the same pair gives the same id again; the \0 between them
  // keeps "a" + "bc" apart from "ab" + "c".
  return briefingMeetingSchema.safeParse({
    providerEventId,
    startsAt,
    title,
    summary,
    meetingId:
      cleanBriefingText(item.meetingId, 200) ??
      `meeting-${sha256Hex(`${providerEventId}\0${startsAt}`).slice(0, 32)}`,
    endsAt: cleanBriefingText(item.endsAt, 100),
    location: cleanBriefingText(item.location, CalendarEventLimits.location) ?? null,
    attendees: cleanBriefingTexts(item.attendees, 400, CalendarEventLimits.attendee),
    briefMarkdown: markdown ?? summary,
    evidenceIds: cleanBriefingTexts(item.evidenceIds, 100, 200),
  }).data
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
