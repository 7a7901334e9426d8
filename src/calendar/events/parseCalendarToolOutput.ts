/*
 * Turns the raw answers of a calendar's tools into one set of events, cancellations and paging
 * state. One reader serves a whole call and sees the outputs in order, so a later answer can
 * complete or cancel an entry that an earlier one left unreadable. `visit` sends strings, lists
 * and objects to their own methods, which call it again one level deeper. An object that proves to
 * be an entry or a cancellation ends the descent; others are searched property by property.
 * `result` is taken after the last output.
 */
import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import { asMap } from '../../shared/asMap.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type {
  CalendarAccount,
  CalendarEvent,
  CalendarEventReference,
} from '../../shared/records/calendar.ts'
import { firstText } from './firstText.ts'
import { normalizeCalendarTime } from './normalizeCalendarTime.ts'
import { type Entry, readCalendarEvent } from './readCalendarEvent.ts'

export interface CalendarToolParse {
  /** One for each `eventKey`. */
  events: CalendarEvent[]
  cancelled: CalendarEventReference[]
  /** Whether anything in the answers looked like a calendar. */
  recognized: boolean
  /** How many entries could not be read, or were cut off since the answer is too large. */
  unresolved: number
  /** Those that could not be read. */
  unreadable: CalendarEventReference[]
  /**
   * May be true while `continuation` is null, as when a page says `hasMore` but gives neither
   * token nor offset.
   */
  hasMore: boolean
  /** Where the next page begins, if the provider says so. */
  continuation: CalendarPosition | null
}

interface CalendarPosition {
  cursor: string | null
  offset: number
  calendarId: string | null
}

type Account = Pick<CalendarAccount, 'accountId' | 'identityKey' | 'connectorId'> &
  Partial<Pick<CalendarAccount, 'address'>>

/** Finds the events in what a calendar's tools have answered, in whichever form they came. */
export async function parseCalendarToolOutput(
  outputs: unknown[],
  account: Account,
  zone: string,
): Promise<CalendarToolParse> {
  const reader = new OutputReader(account, zone)
  const work = new LongWork()
  for (const output of outputs) {
    // Pauses fall between outputs; a single one is walked without a break.
    if (work.isPauseDue) await work.pause()
    // `primary` holds until an object names its calendar. The id goes into the event's key, so
    // another default here would change the keys.
    reader.visit(unwrapConnectorAnswer(output), { calendarId: 'primary', depth: 0, isTop: true })
  }
  return reader.result()
}

interface Place {
  calendarId: string
  depth: number
  /** The whole answer, not a part of it. */
  isTop?: boolean
  /** An entry of a list of events. */
  isListed?: boolean
}

const deepest = 18
/**
 * Counted over all outputs of one call, since they share the reader.
 */
const mostValues = 80_000

/** Without a pattern for the end: one that looks for white space takes minutes for a long text. */
function withoutFence(text: string) {
  const inner = text.replace(/^```(?:json)?/, '').trimStart()
  return inner.endsWith('```') ? inner.slice(0, -3).trimEnd() : inner
}

/** Whoever invites the user could write an answer of the connector in there. */
export const wordsOfOthers = [
  'body',
  'bodyPreview',
  'description',
  'location',
  'subject',
  'summary',
  'title',
]
/**
 * An object in an array under one of these names counts as an entry even without id or start, and
 * is reported as unreadable instead of being searched.
 */
const lists = ['items', 'events', 'value', 'results']

class OutputReader {
  #account: Account
  #zone: string
  /**
   * The key covers the start, so occurrences that share an id stay apart, and an event read twice
   * keeps the later reading.
   */
  #events = new Map<string, CalendarEvent>()
  #cancelled: CalendarEventReference[] = []
  /** Another answer may hold the details that an entry lacks. */
  #unreadable = new Map<string, CalendarEventReference>()
  #nameless = 0
  #cutOff = 0
  #visited = 0
  #page = { recognized: false, hasMore: false, continuation: null as CalendarPosition | null }

  constructor(account: Account, zone: string) {
    this.#account = account
    this.#zone = zone
  }

  result(): CalendarToolParse {
    const unreadable = [...this.#unreadable.values()]
    return {
      events: [...this.#events.values()],
      cancelled: this.#cancelled,
      unresolved: unreadable.length + this.#cutOff,
      unreadable,
      ...this.#page,
    }
  }

  visit(value: unknown, place: Place) {
    // A refused value counts once, whatever it holds, and the walk goes on without an error. Other
    // plain values, such as null, are treated as objects without properties.
    if (place.depth > deepest || ++this.#visited > mostValues) this.#cutOff++
    else if (typeof value === 'string') this.#visitText(value, place)
    else if (Array.isArray(value)) this.#visitList(value, place)
    else this.#visitObject(asMap(value) ?? {}, place)
  }

  #visitText(text: string, place: Place) {
    const json = withoutFence(text.trim())
    if (!/^[{[]/.test(json)) return
    const depth = place.depth + 1
    const whole = parseJson(json)
    // Still the whole answer, only one level deeper, so a text of `[]` is recognized as an empty
    // list.
    if (whole !== undefined) return this.visit(whole, { ...place, depth })
    // Not one JSON value, so each line is tried by itself. A line isn't the whole answer, hence
    // `isTop` is dropped here; lines of prose fail to parse and are skipped.
    for (const line of json.split(/\r?\n/)) {
      const value = parseJson(line)
      if (value !== undefined) this.visit(value, { calendarId: place.calendarId, depth })
    }
  }

  /**
   * `isTop` is taken off before descending: an empty list deep in an answer is no proof of an
   * empty calendar.
   */
  #visitList(list: unknown[], { isTop, ...place }: Place) {
    if (isTop && list.length === 0) this.#recognizeEmpty()
    for (const value of list) this.visit(value, { ...place, depth: place.depth + 1 })
  }

  #visitObject(entry: Entry, { isTop, isListed, ...place }: Place) {
    if (isTop && this.#isEmptyGoogleCalendar(entry)) return this.#recognizeEmpty()
    const calendarId = firstText(entry.calendarId, entry.calendar_id) ?? place.calendarId
    if (lists.some((name) => Array.isArray(entry[name]))) this.#turnPage(entry)
    const event = readCalendarEvent(entry, calendarId, { ...this.#account, zone: this.#zone })
    const { reference } = event
    // A cancellation carries no record, so it must be handled before the entry could pass for an
    // unreadable one.
    if (event.isCancelled) {
      this.#page.recognized = true
      this.#settle(reference)
      this.#cancelled.push(reference)
      return
    }
    // Outside a list, an id and a start are needed together; an object with just one of them is
    // searched like a wrapper.
    if (isListed || (reference.providerEventId && event.hasStart)) {
      this.#page.recognized = true
      if (event.record) {
        this.#events.set(event.record.eventKey, event.record)
        this.#forget(reference)
        return
      }
      const isNamed = reference.providerEventId !== ''
      const key = isNamed ? keyOf(reference) : `nameless ${this.#nameless++}`
      this.#unreadable.set(key, reference)
      return
    }
    for (const [name, value] of Object.entries(entry)) {
      if (wordsOfOthers.includes(name)) continue
      const isListed = lists.includes(name) && Array.isArray(value)
      this.visit(value, { calendarId, depth: place.depth + 1, isListed })
    }
  }

  #recognizeEmpty() {
    this.#page = { recognized: true, hasMore: false, continuation: null }
  }

  /** Google's connector leaves the list out when there is nothing on it. */
  #isEmptyGoogleCalendar(answer: Entry) {
    const { accessRole, summary, timeZone, updated } = answer
    return (
      this.#account.connectorId === 'google-calendar' &&
      Object.keys(answer).sort().join() === 'accessRole,summary,timeZone,updated' &&
      ['owner', 'writer', 'reader'].includes(String(accessRole)) &&
      typeof summary === 'string' &&
      firstText(timeZone) !== undefined &&
      normalizeCalendarTime({ dateTime: '2000-01-01T00:00:00', timeZone }, '') !== undefined &&
      typeof updated === 'string' &&
      /(?:Z|[+-]\d\d:?\d\d)$/i.test(updated) &&
      normalizeCalendarTime(updated, 'UTC') !== undefined
    )
  }

  #turnPage(page: Entry) {
    const cursor = firstText(page.nextPageToken, page.next_page_token, page.next_cursor) ?? null
    const { nextOffset } = page
    const isOffset = typeof nextOffset === 'number' && nextOffset > 0
    // An offset that isn't whole still tells of more, but gives no position: 2.5 sets `hasMore`
    // and leaves `offset` at 0, while 25 is kept as 25.
    const offset = isOffset && Number.isInteger(nextOffset) ? nextOffset : 0
    const hasMore = isOffset || moreSigns.some((name) => isGiven(page[name]))
    const calendarId = firstText(page.calendarId, page.calendar_id) ?? null
    const continuation = hasMore && (cursor || offset) ? { cursor, offset, calendarId } : null
    this.#page = { recognized: true, hasMore, continuation }
  }

  /** A cancellation without a start means all that is known of the event. */
  #settle(reference: CalendarEventReference) {
    this.#forget(reference)
    if (reference.start !== null) return
    for (const [key, { providerEventId, calendarId }] of this.#unreadable) {
      const isSame =
        providerEventId === reference.providerEventId && calendarId === reference.calendarId
      if (isSame) this.#unreadable.delete(key)
    }
  }

  #forget(reference: CalendarEventReference) {
    this.#unreadable.delete(keyOf(reference))
    // An earlier entry for the same event may have lacked its start and is then filed under null.
    this.#unreadable.delete(keyOf({ ...reference, start: null }))
  }
}

const moreSigns = [
  'nextPageToken',
  'next_page_token',
  'next_cursor',
  'nextLink',
  '@odata.nextLink',
  'hasMore',
  'has_more',
]

const isGiven = (value: unknown) => ![undefined, null, false, 0, ''].includes(value as never)

/**
 * As JSON the parts can't run into each other, and no key can equal a `nameless` one.
 */
function keyOf({ calendarId, providerEventId, start }: CalendarEventReference) {
  return JSON.stringify([calendarId, providerEventId, start])
}
