/*
 * Compares one earlier reading of a conversation with five later ones.
 */
import { expect, test } from 'vitest'
import { endsAsBefore } from './endsAsBefore.ts'

const say = (at: string, text: string, direction: 'incoming' | 'outgoing' = 'incoming') => ({
  id: at,
  sender: 'Ida',
  at: `2030-05-${at}`,
  text,
  direction,
})
const known = [say('02T09:00Z', 'Hello!', 'outgoing'), say('03T10:00Z', 'Shall we “meet”?')]

// Two hours apart still counts as the same message, 78 hours does not. The repeated question fails
// by count: it is said twice now and once before.
test.each([
  { name: 'fewer of the messages', now: known.slice(1), is: true },
  { name: 'other signs and hours', now: [say('03T12:00Z', 'Shall  we "meet"?')], is: true },
  { name: 'an answer', now: [...known, say('03T11:00Z', 'Gladly.', 'outgoing')], is: false },
  {
    name: 'the same question again',
    now: [...known, say('03T16:00Z', 'Shall we “meet”?')],
    is: false,
  },
  { name: 'it alone, some days later', now: [say('06T16:00Z', 'Shall we “meet”?')], is: false },
])('a conversation ends as before: $name', ({ now, is }) => {
  expect(endsAsBefore(known, now)).toBe(is)
})
