/*
 * Checks that the held groups alone decide which rows appear and where, while the other two lists
 * only supply newer contents.
 */
import { expect, test } from 'vitest'
import { keepPlaces } from './keepPlaces.ts'

test('rows keep their places while things are settled, moved, added and lost', () => {
  const idOf = ({ id }: { id: string }) => id
  const held = [
    { name: 'Past due', items: [{ id: 'a' }, { id: 'b' }] },
    { name: 'To do', items: [{ id: 'c' }] },
  ]
  // `b` has changed groups and `new` was never held, so `b` stays under Past due and `new` is left
  // out.
  const present = [
    { name: 'To do', items: [{ id: 'new' }, { id: 'b', text: 'moved here' }, { id: 'c' }] },
  ]
  const done = [{ id: 'a', text: 'done' }]
  expect(keepPlaces<{ id: string; text?: string }>(held, present, done, idOf)).toEqual([
    {
      name: 'Past due',
      items: [
        { id: 'a', text: 'done' },
        { id: 'b', text: 'moved here' },
      ],
    },
    { name: 'To do', items: [{ id: 'c' }] },
  ])
  // Rows found in neither list fall back to their held items.
  expect(keepPlaces(held, [], [], idOf)).toEqual(held)
})
