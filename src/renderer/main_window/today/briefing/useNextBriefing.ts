/*
 * Finds the first day after today whose briefing has meetings, and reports its date and their
 * number. The days are read together under one key and searched in date order. A briefing change
 * announced for one of them refreshes the reading, and calendar changes are passed on to it, too.
 */
import { useEffect } from 'react'
import { briefedDays, briefingDates } from '../../../../shared/briefingDates.ts'
import { shiftLocalDate } from '../../../../shared/shiftLocalDate.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'

/**
 * Looks ahead from a day without meetings.
 * @param today Null asks nothing.
 */
export function useNextBriefing(today: string | null) {
  const {
    value: days,
    refresh,
    changed,
  } = useRefreshed(
    today && `briefings after ${today}`,
    () => {
      // Today itself is left out: with seven briefed days, the indexes 0 to 5 become shifts of 1
      // to 6 days.
      const dates = Array.from({ length: briefedDays - 1 }, (_, day) =>
        shiftLocalDate(today!, day + 1),
      )
      // One failed reading would reject the whole Promise.all, so it becomes null instead. The
      // search passes over such a day, but isChecked stays false because of it.
      const read = (date: string) => BridgeClient.dailyBriefing(date).catch(() => null)
      return Promise.all(dates.map(read))
    },
    // What briefings change is announced.
    { stateIntervalMs: 60_000 },
  )
  useEffect(() => {
    if (!today) return
    const { last } = briefingDates(today)
    return BridgeClient.onBriefingChanged(({ localDates }) => {
      // The same span as the days read above: a change to today's briefing, or to one past the
      // last day, cannot alter the result.
      if (localDates.some((date) => date > today && date <= last)) refresh()
    })
  }, [today, refresh])
  useEffect(() => BridgeClient.onCalendarChanged(changed), [changed])

  // Promise.all keeps the order of the dates, so the first match is also the earliest.
  const next = days?.find((day) => day?.snapshot?.meetings.length)?.snapshot
  return {
    next: next ? { date: next.localDate, count: next.meetings.length } : null,
    /** All six days were checked, so that their silence means something. */
    isChecked:
      days?.every((day) => day?.freshness === 'current' && isCompleteBriefing(day.snapshot)) ??
      false,
  }
}

type Snapshot = Awaited<ReturnType<typeof BridgeClient.dailyBriefing>>['snapshot']

/**
 * A completed briefing that lacks a source may have missed meetings, so it does not count as
 * complete. Neither does an absent snapshot.
 */
export const isCompleteBriefing = (snapshot: Snapshot) =>
  snapshot?.status === 'completed' && snapshot.coverage.missingSources.length === 0
