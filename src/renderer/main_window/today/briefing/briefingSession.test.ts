/*
 * Checks how the stored briefing date and the chosen meeting are settled once the day or its
 * meetings have changed. Both functions take the session state and return it, so tables of cases
 * can feed them directly, without rendering anything.
 */
import { expect, test } from 'vitest'
import type { TodaySessionState } from '../session/TodaySession.tsx'
import { keepMeetingSelection } from './keepMeetingSelection.ts'
import { settleBriefingDate } from './settleBriefingDate.ts'

/**
 * Seen from this day, the cases expect the first day to be 2025-12-12 and the last to be
 * 2026-03-17, six days ahead.
 */
const today = '2026-03-11'

test.each([
  { name: 'never chosen', date: null, follows: true, shown: today },
  { name: 'the overview’s day', date: null, follows: true, selected: '2026-03-09' },
  { name: 'yesterday’s today', date: '2026-03-10', follows: true, shown: today },
  { name: 'a chosen day', date: '2026-03-10', follows: false, shown: '2026-03-10' },
  { name: 'the first day', date: '2025-12-12', follows: false, shown: '2025-12-12' },
  { name: 'before it', date: '2025-12-01', follows: false, shown: '2025-12-12' },
  { name: 'the last day', date: '2026-03-17', follows: false, shown: '2026-03-17' },
  { name: 'after it', date: '2026-03-18', follows: false, shown: today },
])('the briefing shows $name', ({ date, follows, selected, shown }) => {
  const state = { briefingDate: date, briefingFollowsToday: follows }
  // A row names either the day shown or the day selected. In the row with a selected day nothing
  // is stored, so that very day is expected.
  const expected = shown ?? selected
  expect(settleBriefingDate(state, today, selected ?? today)).toEqual({
    briefingDate: expected,
    briefingFollowsToday: expected === today,
  })
})

test.each([
  { name: 'one that is still there stays', chosen: 'b', keys: ['a', 'b'], kept: 'b' },
  { name: 'one that is gone gives way to the first', chosen: 'c', keys: ['a', 'b'], kept: 'a' },
  { name: 'a day without meetings has none', chosen: 'c', keys: [], kept: undefined },
])('of the chosen meetings, $name', ({ chosen, keys, kept }) => {
  // The entry under "other" must survive each case. The cast allows a state with just the one
  // field that the function reads.
  const state = { meetingByDate: { [today]: chosen, other: 'x' } } as unknown as TodaySessionState
  const { meetingByDate } = keepMeetingSelection(state, today, keys)
  expect(meetingByDate).toEqual(kept ? { [today]: kept, other: 'x' } : { other: 'x' })
  const settled = { ...state, meetingByDate }
  // Settling twice must return the very same object: toBe compares identity, where toEqual would
  // accept a copy.
  expect(keepMeetingSelection(settled, today, keys)).toBe(settled)
})
