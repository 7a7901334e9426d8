/*
 * Works out which day a heading means, using what its document says about time.
 * `documentDateContext` gathers a week, a year and a range, and `resolveHeadingDate` weighs the
 * heading's own date and weekday against them. Dates travel as ISO strings, which sort as text in
 * order of time, so they are compared directly. Contradictions and impossible dates throw, while a
 * heading that settles no day gives undefined.
 */
import { Temporal } from 'temporal-polyfill'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'

/** What a document says of its own time, in its title, its path and its first lines. */
export interface DocumentDateContext {
  isoWeek?: { year: number; week: number }
  year?: number
  /** Plain dates. */
  range?: { start: string; end: string }
}

/**
 * The position is the weekday number, from 0 for Monday to 6 for Sunday. It must agree with
 * `weekdayOf` and is added as days to a Monday.
 */
const weekdays = [
  ['mon', 'monday', 'mondays'],
  ['tue', 'tues', 'tuesday', 'tuesdays'],
  ['wed', 'weds', 'wednesday', 'wednesdays'],
  ['thu', 'thur', 'thurs', 'thursday', 'thursdays'],
  ['fri', 'friday', 'fridays'],
  ['sat', 'saturday', 'saturdays'],
  ['sun', 'sunday', 'sundays'],
]
const months = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ')

const isoDate = String.raw`\b20\d{2}-\d{2}-\d{2}\b`
const month = String.raw`\b(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:t|tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)`
const monthDay = String.raw`${month}\s+\d{1,2}(?:st|nd|rd|th)?\b`
/**
 * Read with the month first, so 3/4 is the fourth of March.
 */
const numericDay = String.raw`\b\d{1,2}/\d{1,2}\b`
const yearAfter = String.raw`(?:,?\s+20\d{2}\b)?`

/** One date in any of the forms that are understood. */
export const anyDate = `(?:${isoDate}|${monthDay}${yearAfter}|${numericDay}(?:/20\\d{2}\\b)?)`

export function documentDateContext({ title, path, markdown }: MemoryDocument) {
  const start = markdown.split('\n', 40).join('\n')
  // The patterns take the first match, so the title wins over the path, and the path over the
  // text.
  const text = `${title}\n${path}\n${start}`
  const [, weekYear, weekNumber] =
    /\b(20\d{2})\s*[-_/ ]?(?:week|w)\s*0?(\d{1,2})\b/i.exec(text) ?? []
  const isoWeek = weekYear ? { year: Number(weekYear), week: Number(weekNumber) } : undefined
  if (isoWeek && (isoWeek.week < 1 || isoWeek.week > 53))
    throw invalid(`The week identifier in “${title}” is invalid.`)
  // Lookarounds are used because `\b` would miss a year next to an underscore or letter, as in
  // “plan_2025”.
  const [writtenYear] = /(?<!\d)20\d{2}(?!\d)/.exec(text) ?? []
  const year = isoWeek?.year ?? (writtenYear ? Number(writtenYear) : undefined)
  return { isoWeek, year, range: parseDateRange(text, year) } satisfies DocumentDateContext
}

/** The date that a heading names. Fails when it contradicts itself or its document. */
export function resolveHeadingDate(heading: string, context: DocumentDateContext) {
  const weekday = weekdayIndex(heading)
  const { isoWeek, range } = context
  const inWeek =
    weekday !== undefined && isoWeek
      ? isoWeekMonday(isoWeek.year, isoWeek.week).add({ days: weekday }).toString()
      : undefined
  // The explicit date is read even when the week already gives a day, so that the two can be
  // checked against each other.
  const explicit = parseExplicitDate(heading, yearsOf(inWeek, context))
  if (explicit && inWeek && explicit !== inWeek)
    throw invalid("The date heading conflicts with the document's week identifier.")
  if (explicit && weekday !== undefined && weekdayOf(explicit) !== weekday)
    throw invalid('The date heading names a weekday that its date does not have.')
  if (explicit || inWeek || weekday === undefined || !range) return explicit ?? inWeek
  const first = Temporal.PlainDate.from(range.start)
  // Steps to the first such weekday on or after the start. For a range from 2025-03-05, a
  // Wednesday, “Monday” gives (0 - 2 + 7) % 7 = 5 days, so 2025-03-10. If the range ends before
  // that, there is no answer.
  const days = (weekday - weekdayOf(range.start) + 7) % 7
  const found = first.add({ days }).toString()
  return found <= range.end ? found : undefined
}

/** The first date in a text, written in the first of its forms that gives one. */
export function parseExplicitDate(text: string, defaultYear: YearChoice) {
  // An ISO date wins wherever it stands in the text, because it needs no year from elsewhere.
  const [iso] = new RegExp(isoDate).exec(text) ?? []
  if (iso) {
    const [year, month, day] = iso.split('-').map(Number)
    return toDate(year!, [month!, day!])
  }
  const [named] = new RegExp(`${monthDay}${yearAfter}`, 'i').exec(text) ?? []
  const [numeric] = new RegExp(`${numericDay}(?:/20\\d{2}\\b)?`).exec(text) ?? []
  const found: [string, MonthDay][] = []
  if (named) found.push([named, readMonthDay(named)])
  // A written year makes a third part here, which `toDate` ignores. `defaultYear` is asked only
  // when no year was written, and then gets just two numbers.
  if (numeric) found.push([numeric, numeric.split('/').map(Number) as MonthDay])
  // A form without any year is passed over, so a numeric date with its own year can still answer
  // after a month name that has none.
  for (const [written, day] of found) {
    const year = Number(/20\d{2}$/.exec(written)?.[0]) || defaultYear(day)
    if (year) return toDate(year, day)
  }
  return undefined
}

/** Dates from one month and day to another; a year at the end belongs to the end. */
export function parseDateRange(text: string, defaultYear?: number) {
  const connector = String.raw`\s*(?:-|–|—|\bto\b|\bthrough\b)\s*`
  const pattern = `(${monthDay})(${yearAfter})${connector}(${monthDay})(${yearAfter})`
  const [, from, fromYear, through, throughYear] = new RegExp(pattern, 'i').exec(text) ?? []
  if (!from || !through) return undefined
  const [start, end] = [readMonthDay(from), readMonthDay(through)]
  const turn = end[0] < start[0] ? 1 : 0
  // A missing year is captured as an empty string, which ends up as 0 here and lets the fallbacks
  // below apply.
  const [endYear, startYear] = [throughYear, fromYear].map((year) => Number(year?.match(/\d+/)))
  // “Dec 29 – Jan 4, 2026” has a turn of 1, so it starts in 2026 - 1 = 2025. With no year written,
  // the default is taken as the year of the start.
  const first = startYear || (endYear ? endYear - turn : defaultYear)
  if (!first) return undefined
  return { start: toDate(first, start), end: toDate(endYear || first + turn, end) }
}

type MonthDay = [month: number, day: number]

/** The year of a day that is written without one. */
type YearChoice = (day: MonthDay) => number | undefined

/** Around New Year, a day without a year belongs to the year that lies in the document's dates. */
function yearsOf(inWeek: string | undefined, { year, range }: DocumentDateContext): YearChoice {
  // The first ISO week of 2025 begins on 2024-12-30, so “Monday, Dec 30” must take 2024 from the
  // computed day, not 2025 from the week.
  if (inWeek) return () => Number(inWeek.slice(0, 4))
  return (day) => {
    const monthAndDay = day.map((number) => String(number).padStart(2, '0')).join('-')
    // In a range from 2025-12-29 to 2026-01-04, “Jan 2” fails with 2025 and fits with 2026.
    // Without a range the list is empty, so the callback never reads it.
    const years = range ? [range.start, range.end].map((date) => date.slice(0, 4)) : []
    const within = years.find((candidate) => {
      const date = `${candidate}-${monthAndDay}`
      return date >= range!.start && date <= range!.end
    })
    return within ? Number(within) : year
  }
}

function weekdayIndex(heading: string) {
  // Compares whole words, so “month” is not taken for “mon”. With several weekdays, the earliest
  // in the week wins, not the first written.
  const words = new Set(heading.toLowerCase().match(/[a-z]+/g))
  const index = weekdays.findIndex((names) => names.some((name) => words.has(name)))
  return index < 0 ? undefined : index
}

function weekdayOf(date: string) {
  return Temporal.PlainDate.from(date).dayOfWeek - 1
}

function isoWeekMonday(year: number, week: number) {
  // January 4 always lies in ISO week 1. For week 7 of 2025 it is a Saturday, so week 1 starts on
  // 2024-12-30, and six weeks later is 2025-02-10.
  const inFirstWeek = Temporal.PlainDate.from({ year, month: 1, day: 4 })
  return inFirstWeek.subtract({ days: inFirstWeek.dayOfWeek - 1 }).add({ weeks: week - 1 })
}

function readMonthDay(text: string): MonthDay {
  const [name, day] = text.trim().split(/\s+/)
  // `parseInt` stops at the suffix, so “3rd” gives 3.
  return [months.indexOf(name!.slice(0, 3).toLowerCase()) + 1, Number.parseInt(day!, 10)]
}

function toDate(year: number, [month, day]: MonthDay) {
  try {
    // Without `reject`, Temporal would quietly turn February 30 into the last day of February.
    return Temporal.PlainDate.from({ year, month, day }, { overflow: 'reject' }).toString()
  } catch {
    throw invalid('The source contains an invalid date.')
  }
}

function invalid(message: string) {
  return new ProductError('validation-failed', message)
}
