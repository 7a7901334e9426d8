import * as chrono from 'chrono-node'
import { Temporal } from 'temporal-polyfill'
import { LongWork } from '../../../shared/node/LongWork.ts'
import type { ObligationDue } from '../../../shared/records/tasks.ts'

const languages = [
  chrono.en,
  chrono.en.GB,
  chrono.de,
  chrono.es,
  chrono.fi,
  chrono.fr,
  chrono.it,
  chrono.ja,
  chrono.nl,
  chrono.pt,
  chrono.ru,
  chrono.sv,
  chrono.uk,
  chrono.vi,
  chrono.zh,
]

/**
 * Whether a quote means this day, said at that time and place. A date that somebody else has found in it
 * is only compared: some ordinary words look like weekdays.
 */
export async function quoteNamesDate(
  quote: string,
  { date }: ObligationDue,
  said: { at: string; timezone: string },
) {
  if (quote.includes(date)) return true
  const instant = new Date(said.at)
  const { offsetNanoseconds } = Temporal.Instant.from(instant.toISOString()).toZonedDateTimeISO(
    said.timezone,
  )
  const reference = { instant, timezone: offsetNanoseconds / 60_000_000_000 }
  const work = new LongWork()
  for (const language of languages) {
    // The first time, some languages take 100 ms.
    if (work.isPauseDue) await work.pause()
    const found = language
      .parse(quote, reference, { forwardDate: true })
      .flatMap(({ start, end }) => (end ? [start, end] : [start]))
    if (found.some((day) => dateOf(day) === date)) return true
  }
  return false
}

function dateOf(found: chrono.ParsedComponents) {
  const [year = 0, month = 0, day = 0] = (['year', 'month', 'day'] as const).map(
    (part) => found.get(part) ?? undefined,
  )
  return new Temporal.PlainDate(year, month, day).toString()
}
