/*
 * Finds the day a quote belongs to by reading upwards from each place where it stands to the
 * nearest line that names a day. Dates are worked out by headingDates with a context taken from
 * the document. If a heading is supplied, it selects by date among the places; without one, the
 * quote must stand exactly once. What stays ambiguous is refused with a validation error instead
 * of guessed.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import {
  anyDate,
  type DocumentDateContext,
  documentDateContext,
  resolveHeadingDate,
} from './headingDates.ts'

export interface QuotedOccurrence {
  scheduledFor: string
  /** The heading that names the day. */
  evidenceQuote: string
  /** Which of the places where the quote stands, from 0. */
  occurrenceIndex: number
}

/** Finds the day under which a document has a quote. The heading chooses among several places. */
export function resolveQuotedTaskOccurrence(
  document: MemoryDocument,
  quote: string,
  heading?: string | null,
): QuotedOccurrence {
  const { title, markdown } = document
  const places = findPlaces(markdown, quote)
  if (!places.length) throw refusal(`The task quote is no longer present in “${title}”.`)
  const context = documentDateContext(document)
  // The index counts places without a day too, so it stays the quote's position in the document
  // after flatMap drops them.
  const occurrences = places.flatMap((place, occurrenceIndex) => {
    const day = findDayHeadingAbove(markdown.slice(0, place), context)
    return day ? { ...day, occurrenceIndex } : []
  })

  if (heading) {
    // Accepts “## Tuesday” as well as plain text that doesn't look like a heading line.
    const date = resolveHeadingDate(headingTextOf(heading) ?? heading, context)
    if (!date)
      throw refusal(`The supplied source heading could not be resolved to a date in “${title}”.`)
    const [found, ...others] = occurrences.filter(({ scheduledFor }) => scheduledFor === date)
    if (!found)
      throw refusal(`The task quote is not present beneath that day heading in “${title}”.`)
    if (others.length)
      throw refusal(`The task quote appears more than once beneath that day heading in “${title}”.`)
    return found
  }
  if (places.length > 1)
    throw refusal(
      `The task quote appears more than once in “${title}”. Use its surrounding day heading to select the intended occurrence.`,
    )
  const [found] = occurrences
  if (found) return found
  throw refusal(`No unambiguous day heading could be resolved for the selected task in “${title}”.`)
}

function findPlaces(text: string, quote: string) {
  const places: number[] = []
  // An empty quote would be found again at the same place forever, so `&& quote` ends the loop
  // with no places.
  for (let at = text.indexOf(quote); at >= 0 && quote; at = text.indexOf(quote, at + quote.length))
    places.push(at)
  return places
}

/** The nearest heading that names a day. Others on the way, such as "Notes", don't matter. */
function findDayHeadingAbove(textBefore: string, context: DocumentDateContext) {
  // The last piece is the start of the quote's own line, so “### Tue 3/4: Call Ada” finds its day
  // there.
  for (const line of textBefore.split(/\r?\n/).reverse()) {
    const heading = headingTextOf(line)
    const scheduledFor = heading && resolveHeadingDate(heading, context)
    if (scheduledFor) return { scheduledFor, evidenceQuote: line.trim() }
  }
  return undefined
}

const weekday =
  '(?:mon(?:day)?|tue(?:s|sday)?|wed(?:nesday)?|thu(?:r|rs|rsday)?|fri(?:day)?|sat(?:urday)?|sun(?:day)?)'
/**
 * A line without marks counts as a heading only if nothing but the day is on it: “Mon 12/29” and
 * “Fri (Jan 2):” do, “Tuesday call Ada” doesn't.
 */
const dayLine = new RegExp(
  String.raw`^(?:${weekday}(?:\s*[,\-–—:(]?\s*${anyDate}\)?)?|${anyDate})\s*:?$`,
  'i',
)

/** What a line says as a heading, if it is one. */
function headingTextOf(line: string) {
  const text = line.trim()
  const [, heading] = /^#{1,6}\s+(.*?)(?:\s+#+)?$/.exec(text) ?? []
  const [, bold] = /^\*\*(.+)\*\*\s*:?$/.exec(text) ?? []
  return heading ?? bold ?? (dayLine.test(text) ? text : undefined)
}

function refusal(message: string) {
  return new ProductError('validation-failed', message)
}
