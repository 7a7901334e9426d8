/*
 * Works out the day that the briefing shows from the stored date, today and the selected date, and
 * returns the state with that day in it. An unchanged date gives back the same object, so callers
 * may settle as often as they like.
 */
import { briefingDates } from '../../../../shared/briefingDates.ts'
import type { TodaySessionState } from '../session/TodaySession.tsx'

type BriefingDate = Pick<TodaySessionState, 'briefingDate' | 'briefingFollowsToday'>

/** The day that the briefing shows, which was chosen yesterday, or never. */
export function settleBriefingDate<State extends BriefingDate>(
  state: State,
  today: string,
  selectedDate: string | null,
) {
  const date = dateToShow(state, today, selectedDate)
  if (date === state.briefingDate) return state
  return { ...state, briefingDate: date, briefingFollowsToday: date === today }
}

function dateToShow(
  { briefingDate, briefingFollowsToday }: BriefingDate,
  today: string,
  selectedDate: string | null,
) {
  // Only a date that was never stored takes the selected day, and it does so without a check
  // against the first and last days.
  if (briefingDate === null) return selectedDate ?? today
  const { first, last } = briefingDates(today)
  // A day that follows today moves along with it: 2026-03-10 becomes 2026-03-11 overnight. One
  // beyond the last day goes to today, while one before the first goes to the first.
  if (briefingFollowsToday || briefingDate > last) return today
  return briefingDate < first ? first : briefingDate
}
