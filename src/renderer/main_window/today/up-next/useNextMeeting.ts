/*
 * Reads the calendar from a given date, picks the next meeting out of it against the shared clock,
 * and fetches that meeting's briefing. The key and the loader travel as one tuple, so that they
 * can be spread straight into `useRefreshed`. A calendar event marks the reading as changed.
 */
import { useEffect } from 'react'
import { shiftLocalDate } from '../../../../shared/shiftLocalDate.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { isMultiDayTimedEvent } from '../calendar/eventDates.ts'
import { useMeetingBriefing } from '../session/useMeetingBriefing.ts'
import { pickNextMeeting } from './pickNextMeeting.ts'

/** The week that begins on this date; null reads nothing. */
export const calendarReading = <Name extends string | null>(date: Name) =>
  [
    date && `calendar from ${date}`,
    () => BridgeClient.calendar({ from: date!, to: shiftLocalDate(date!, 7) }),
  ] as const

/** The next meeting from a day on, out of the saved calendar. */
export function useNextMeeting(date: string | null) {
  const {
    value: calendar = null,
    failure,
    changed,
  } = useRefreshed(...calendarReading(date), { stateIntervalMs: 1000 })
  useEffect(() => BridgeClient.onCalendarChanged(changed), [changed])
  const now = useSharedNow()
  const meeting = calendar && pickNextMeeting(calendar, now)
  // A timed event that spans several days gets no briefing, so null goes in its place; `meeting`
  // itself is still returned.
  const briefing = useMeetingBriefing(
    meeting && isMultiDayTimedEvent(meeting) ? null : meeting,
    calendar?.timezone ?? '',
  )
  return { calendar, isUnavailable: failure !== null, now, meeting, briefing }
}
