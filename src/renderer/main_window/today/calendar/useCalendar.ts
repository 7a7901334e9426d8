/*
 * Joins three sources into one state for the calendar view: the saved snapshot, the history of
 * refresh runs, and progress events. The first two are read again when a run ends or a refresh has
 * been requested, so a new snapshot and the run behind it arrive together with little delay. One
 * action at a time carries refreshing and opening links, and its failure is shown before that of
 * loading.
 */
import { useEffect, useState } from 'react'
import type { CalendarRange } from '../../../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import { calendarRangeOf } from '../../../../shared/routines/calendarTargets.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { isProgressUnfinished } from '../../shell/routines/runStatus.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useWorkspaceTimezone } from '../../shell/state/workspaceTimezone.ts'

/** The saved calendar of a range, and the run that brings it up to date. */
export function useCalendar(range: CalendarRange) {
  // Both dates are in the name, so that two ranges don't share one.
  const name = `${range.from} to ${range.to}`
  const revision = useWorkspaceTimezone()?.effectiveTimezone
  const calendar = useRefreshed(`calendar ${name}`, () => BridgeClient.calendar(range), {
    stateIntervalMs: 1000,
    revision,
  })
  const runs = useRefreshed(
    'calendar refreshes',
    () => BridgeClient.routineHistory({ routineIds: ['calendar-refresh'], limit: 20 }),
    { stateIntervalMs: 1000 },
  )
  const [progress, setProgress] = useState<string | null>(null)
  const { run, running, failure, setFailure } = useAction<'refresh' | 'open'>()

  const { refresh: read, changed } = calendar
  const { refresh: readRuns } = runs
  useEffect(() => BridgeClient.onCalendarChanged(changed), [changed])
  useEffect(
    () =>
      BridgeClient.onRoutineProgress((event) => {
        // Progress of other routines comes through the same channel and must not touch the
        // calendar's state.
        if (!event.routineIds.includes('calendar-refresh')) return
        // Null ends the message; the history may still show the run as active until it is read
        // again, which keeps isRefreshing true.
        setProgress(isProgressUnfinished(event) ? event.message : null)
        if (isProgressUnfinished(event)) return
        read()
        readRuns()
      }),
    [read, readRuns],
  )

  const latestRun = latestCalendarRefresh(runs.value?.items ?? [], range)
  const isActive = latestRun !== null && isActiveOccurrence(latestRun)
  // Three signs cover the whole time of a run: the request itself, its progress events, and the
  // history, which also knows of runs that began before this view was there.
  const isRefreshing = running === 'refresh' || progress !== null || isActive
  const hasFailed = calendar.failure !== null
  return {
    snapshot: calendar.value ?? null,
    latestRun,
    /** What the refresh that runs is doing. */
    progress: isRefreshing ? (progress ?? waitingText(latestRun, running === 'refresh')) : null,
    failure: failure ?? (hasFailed ? 'Calendar could not be loaded. Try again.' : null),
    // The action's failure would otherwise hide the result of the new reading.
    readAgain() {
      setFailure(null)
      read()
    },
    // While a run that covers the range is active, waiting ones included if they count as such,
    // asking again does nothing.
    refresh() {
      if (isRefreshing) return
      run(
        'refresh',
        async () => {
          await BridgeClient.refreshCalendar(range)
          readRuns()
          read()
        },
        () => 'Calendar refresh could not start. Check AI and connector availability in Settings.',
      )
    },
    /** Opens the online meeting, or the event's page at its provider. */
    open: (eventKey: string, target: 'join' | 'provider') =>
      run(
        'open',
        async () => {
          const { opened } = await BridgeClient.openCalendarEvent(range, eventKey, target)
          // An answer without an opened link is no error by itself; throwing lets it take the
          // failure path with a text of its own.
          if (!opened) throw new LinkGone()
        },
        (error) =>
          error instanceof LinkGone
            ? 'This event link is no longer available.'
            : 'The event link could not be opened.',
      ),
    forgetFailure: () => setFailure(null),
  }
}

export type Calendar = ReturnType<typeof useCalendar>

/**
 * A waiting run's own message comes before both general texts; with no run at all, the state check
 * is simply skipped.
 */
function waitingText(run: RoutineOccurrence | null, isAsked: boolean) {
  // Without a network, or once the AI's limit is reached, that may take hours.
  if (run?.state.startsWith('waiting-')) return run.message
  return isAsked ? 'Refresh queued…' : 'Refreshing calendar…'
}

class LinkGone extends Error {}

/** The latest run that covered the range; one without dates covers all. */
function latestCalendarRefresh(runs: readonly RoutineOccurrence[], range: CalendarRange) {
  // Dates compare as text: a run from 2026-03-01 to 2026-04-12 covers the week from 2026-03-08 to
  // 2026-03-15, but one that overlaps only in part doesn't count. Targets that yield no dates
  // don't either.
  const covers = ({ targetIds }: RoutineOccurrence) => {
    const [from, through] = calendarRangeOf(targetIds)
    return (
      targetIds.length === 0 || (!!from && !!through && from <= range.from && through >= range.to)
    )
  }
  // The first match is taken, so this is the latest only as long as the history lists newer runs
  // first.
  return runs.find(covers) ?? null
}
