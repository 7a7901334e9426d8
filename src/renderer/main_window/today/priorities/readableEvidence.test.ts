/*
 * Checks that plain words stay as they are, and that records cut at either end are reduced to
 * their readable values.
 */
import { expect, test } from 'vitest'
import { readableEvidence } from './readableEvidence.ts'

test.each([
  ['words', 'could you "confirm" the floors?', ['could you "confirm" the floors?']],
  [
    'a record that was cut',
    '{"title":"Emma: \\"numbers\\"","start":"2027-01-02T08:30:00Z","location":null,"attendees":["a@b.example","c',
    ['Emma: "numbers"', '<2027-01-02T08:30:00Z>', 'a@b.example'],
  ],
  ['the end of a record', 'numbers","location":"Odense"}', ['numbers', 'Odense']],
])('%s', (_, text, lines) => {
  // The angle brackets reveal which values went through the formatter.
  expect(readableEvidence(text, (time) => `<${time}>`)).toEqual(lines)
})
