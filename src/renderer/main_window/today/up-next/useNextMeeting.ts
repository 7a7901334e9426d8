import { useEffect } from 'react'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { meetingSelectionKey } from '../session/meetingSelectionKey.ts'
import { shiftLocalDate } from '../session/shiftLocalDate.ts'
import { isMultiDayTimedEvent, localDateOf, pickNextMeeting } from './pickNextMeeting.ts'

/** The next meeting from a day on, out of the saved calendar. */
export function useNextMeeting(date: string | null) {
  const {
    value: calendar = null,
    failure,
    changed,
  } = useRefreshed(
    date && `calendar from ${date}`,
    () => BridgeClient.calendar({ from: date!, to: shiftLocalDate(date!, 7) }),
    { stateIntervalMs: 1000 },
  )
  useEffect(() => BridgeClient.onCalendarChanged(changed), [changed])
  const now = useSharedNow()
  const meeting = calendar && pickNextMeeting(calendar, now)
  const briefing = useMeetingBriefing(meeting, calendar?.timezone ?? '')
  return { calendar, isUnavailable: failure !== null, now, meeting, briefing }
}

/** Where the briefing has prepared the meeting, if it has. */
function useMeetingBriefing(meeting: CalendarEvent | null, timeZone: string) {
  const isPrepared = meeting && !meeting.allDay && !isMultiDayTimedEvent(meeting)
  const date = isPrepared ? localDateOf(meeting.start, timeZone) : null
  const { value, failure, changed } = useRefreshed(
    date && `briefing of ${date}`,
    () => BridgeClient.dailyBriefing(date!),
    { stateIntervalMs: 1000 },
  )
  useEffect(() => BridgeClient.onBriefingChanged(changed), [changed])
  if (!date || failure) return null
  const prepared = value?.snapshot?.meetings.find(
    ({ providerEventId, startsAt }) =>
      providerEventId === meeting?.providerEventId &&
      Date.parse(startsAt) === Date.parse(meeting.start),
  )
  return prepared ? { date, selectionKey: meetingSelectionKey(prepared) } : null
}
