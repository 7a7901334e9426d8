/*
 * Checks the fast path against real Zod records: it may say yes only where the record would accept
 * the value and return it unchanged, and must say no wherever it can't tell.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { memorySummarySchema } from '../shared/memory/memoryDocument.ts'
import { isAllowed } from './isAllowed.ts'

const summary = {
  schemaVersion: 1,
  id: 'a',
  kind: 'note',
  title: 'A title',
  path: 'notes/a.md',
  revision: 'a'.repeat(64),
  frontmatter: { tags: ['one'], anything: null },
  links: ['b'],
  createdAt: '2024-03-01T08:00:00Z',
  preview: '',
}

test('a list of documents is allowed as it is, unless its record would refuse or change it', () => {
  // The real record is used, so a new field whose rule `isAllowed` can't read would turn the first
  // answer false.
  const list = z.array(memorySummarySchema)
  expect(isAllowed(list, [summary, summary])).toBe(true)
  const wrong = [
    { schemaVersion: 2 },
    { id: '' },
    { kind: 'other' },
    { title: 'x'.repeat(501) },
    { revision: 'A'.repeat(64) },
    { frontmatter: [] },
    { links: [1] },
    { links: undefined },
    { createdAt: 'yesterday' },
    { projectSummary: { status: 1 } },
    { unknown: true },
  ]
  // The sound summary comes first, so a check that looked only at the first item would let these
  // lists through.
  for (const fields of wrong)
    expect(isAllowed(list, [summary, { ...summary, ...fields }])).toBe(false)
})

// A refusal doesn't mean invalid: Zod accepts ' a ' and the empty object with a default, but would
// change them.
test.each([
  { record: z.iso.date(), value: 'never' },
  { record: z.email(), value: 'nobody' },
  { record: z.string().trim(), value: ' a ' },
  { record: z.string().refine((text) => text !== 'a'), value: 'a' },
  { record: z.array(z.string()).refine((list) => list.length !== 1), value: ['a'] },
  { record: z.object({ a: z.string().default('b') }), value: {} },
  { record: z.object({}).refine(() => false), value: {} },
  { record: z.strictObject({}), value: { a: 1 } },
  { record: z.record(z.string().min(2), z.unknown()), value: { a: 1 } },
])('what only the record itself knows isn’t allowed: $value', ({ record, value }) => {
  expect(isAllowed(record, value)).toBe(false)
})
