/*
 * Checks which day a quoted task falls on when the day headings, dates and week identifiers of a
 * document are combined, and which message refuses it when they don't agree. dayOf wraps title and
 * markdown in a minimal document and asks for the quote “Call Ada”, so the tables list just title,
 * text and result.
 */
import { expect, test } from 'vitest'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import { resolveQuotedTaskOccurrence } from './resolveQuotedTaskOccurrence.ts'

function dayOf(title: string, markdown: string, heading?: string) {
  const document = { title, path: 'Notes/Plan.md', markdown } as MemoryDocument
  return resolveQuotedTaskOccurrence(document, 'Call Ada', heading)
}

// ISO week 2025-W10 starts on Monday, March 3, so its Tuesday is March 4. A year written after a
// range belongs to its end: the Monday of “Dec 29 - Jan 4, 2026” is in 2025. A weekday without a
// known week gives no day, even when the year is known.
test.each([
  ['Week 2025-W10', '## Monday\n- Pay\n\n## Tuesday\n### Notes\n- Call Ada', '2025-03-04'],
  ['Plan', 'March 3 - March 9, 2025\n\n**Tuesday**:\n- Call Ada', '2025-03-04'],
  ['Plan', 'Dec 29 - Jan 4, 2026\n\nMon\n- Call Ada', '2025-12-29'],
  ['Plan', 'Dec 29 - Jan 4, 2026\n\nMon 12/29\n- Call Ada', '2025-12-29'],
  ['Plan', 'Dec 29 - Jan 4, 2026\n\nFri (Jan 2)\n- Call Ada', '2026-01-02'],
  ['Dec 29, 2025 to Jan 4, 2026', '# Sunday #\r\nCall Ada', '2026-01-04'],
  ['2026 week 1', 'Thu, 1/1:\nCall Ada', '2026-01-01'],
  ['Plan', '2025-03-04\n- Call Ada', '2025-03-04'],
  ['Plan', 'March 5th, 2025:\n- Call Ada', '2025-03-05'],
  ['Plan 2025', 'Tuesday: Call Ada\n', undefined],
  ['Plan_2025-03', '### Tue 3/4: Call Ada', '2025-03-04'],
  ['Plan', '3/4\n- Call Ada', undefined],
  ['Plan', 'Monday\n- Call Ada', undefined],
])('in %j, %j stands under %s', (title, markdown, day) => {
  const found = () => dayOf(title, markdown)
  if (day) expect(found()).toMatchObject({ scheduledFor: day, occurrenceIndex: 0 })
  else expect(found).toThrow('No unambiguous day heading could be resolved')
})

test.each([
  ['Week 2025-W10', 'Tue 3/5\nCall Ada', "conflicts with the document's week identifier"],
  ['Plan 2026', 'Thu 3/4\nCall Ada', 'a weekday that its date does not have'],
  ['Plan', '2025-02-30\nCall Ada', 'The source contains an invalid date.'],
  ['2025-W54', 'Mon\nCall Ada', 'The week identifier in “2025-W54” is invalid.'],
  ['2025-W10', 'Mon\nPay', 'The task quote is no longer present in “2025-W10”.'],
  ['2025-W10', 'Mon\nCall Ada\nTue\nCall Ada', 'appears more than once in “2025-W10”. Use its'],
])('in %j, %j is refused: %s', (title, markdown, message) => {
  expect(() => dayOf(title, markdown)).toThrow(message)
})

test('a heading chooses among several places', () => {
  // Five places: the first has no heading above it but still counts, so the one under Tue has
  // index 2.
  const text = 'Call Ada\n\n## Mon\nCall Ada\n## Tue\nCall Ada\n## Wed\nCall Ada, Call Ada'
  // “Tuesday” finds “## Tue” because both resolve to the same date; the evidence is the document's
  // own line.
  expect(dayOf('2025-W10', text, '## Tuesday')).toEqual({
    scheduledFor: '2025-03-04',
    evidenceQuote: '## Tue',
    occurrenceIndex: 2,
  })
  for (const [heading, message] of [
    ['Wed', 'more than once beneath that day heading'],
    ['Friday', 'not present beneath that day heading'],
    ['Notes', 'could not be resolved to a date'],
  ] as const)
    expect(() => dayOf('2025-W10', text, heading)).toThrow(message)
})
