/*
 * Looks up whether the briefing of a meeting's day contains that meeting, and builds the session
 * state that shows it there.
 */
import { useEffect } from 'react'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { localDateOf } from '../calendar/eventDates.ts'
import { meetingSelectionKey } from './meetingSelectionKey.ts'
import type { TodaySessionState } from './TodaySession.tsx'

/**
 * The two belong together: `showBriefing` files the key under this date.
 */
export interface MeetingBriefing {
  date: string
  /** The meeting's `meetingSelectionKey`. */
  selectionKey: string
}

/** Where the briefing has prepared the meeting, if it has. */
export function useMeetingBriefing(meeting: CalendarEvent | null, timeZone: string) {
  // Without a meeting, or with one that lasts all day, there is no date and the result is null.
  const date = meeting && !meeting.allDay ? localDateOf(meeting.start, timeZone) : null
  const { value, failure, changed } = useRefreshed(
    date && `briefing of ${date}`,
    () => BridgeClient.dailyBriefing(date!),
    { stateIntervalMs: 1000 },
  )
  // Whatever the subscription returns serves as the cleanup of the effect.
  useEffect(() => BridgeClient.onBriefingChanged(changed), [changed])
  if (!date || failure) return null
  // The starts are compared as moments, because 09:30+01:00 and 08:30Z are the same time in
  // different spelling.
  const prepared = value?.snapshot?.meetings.find(
    ({ providerEventId, startsAt }) =>
      providerEventId === meeting?.providerEventId &&
      Date.parse(startsAt) === Date.parse(meeting.start),
  )
  // The key is made from the briefing's own meeting, since the calendar may spell the start
  // differently and so yield another key.
  return prepared ? { date, selectionKey: meetingSelectionKey(prepared) } : null
}

/** The state in which the briefing shows the meeting. */
export const showBriefing = (
  state: TodaySessionState,
  { date, selectionKey }: MeetingBriefing,
  today: string,
): TodaySessionState => ({
  ...state,
  view: 'briefing',
  briefingDate: date,
  briefingFollowsToday: date === today,
  meetingByDate: { ...state.meetingByDate, [date]: selectionKey },
})
