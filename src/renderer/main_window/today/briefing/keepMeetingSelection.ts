import type { TodaySessionState } from '../session/TodaySession.tsx'

/**
 * A meeting that was chosen may be gone from the newest briefing: the first one takes its place.
 * @param keys Those of the day's meetings, by `meetingSelectionKey`, in their order.
 */
export function keepMeetingSelection(
  state: TodaySessionState,
  date: string,
  keys: readonly string[],
): TodaySessionState {
  const { [date]: chosen, ...others } = state.meetingByDate
  if (chosen === keys[0] || (chosen !== undefined && keys.includes(chosen))) return state
  const meetingByDate = keys[0] === undefined ? others : { ...others, [date]: keys[0] }
  return { ...state, meetingByDate }
}
