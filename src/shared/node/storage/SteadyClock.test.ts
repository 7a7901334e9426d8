/*
 * Plays series of looks at a clock and checks only the last answer.
 */
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { SteadyClock } from './SteadyClock.ts'

// A gap over 72 hours or a step back of an hour or more starts the rest anew. From the 28th at
// 03:00 to 09:00 only 6 of the 20 hours needed have passed.
test.each([
  { name: 'is new', looks: ['01 03:00'], isSteady: false },
  { name: 'goes on from day to day', looks: ['01 03:00', '02 02:50'], isSteady: true },
  {
    name: 'has jumped ahead',
    looks: ['01 03:00', '02 03:00', '28 03:00', '28 09:00'],
    isSteady: false,
  },
  {
    name: 'was set right again',
    looks: ['01 03:00', '28 03:00', '29 03:00', '03 03:00'],
    isSteady: false,
  },
  {
    name: 'has rested for a day after an absence',
    looks: ['01 03:00', '28 03:00', '29 03:00'],
    isSteady: true,
  },
])('a clock that $name', async ({ looks, isSteady }) => {
  const folder = await makeTestFolder()
  const answers: boolean[] = []
  for (const look of looks) {
    const now = () => new Date(`2030-05-${look.replace(' ', 'T')}:00Z`)
    // A new object for each look, so that only the saved file links them.
    answers.push(await new SteadyClock(folder, { now }).isSteady())
  }
  expect(answers.at(-1)).toBe(isSteady)
})
