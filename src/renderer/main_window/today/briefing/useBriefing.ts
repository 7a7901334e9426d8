import { useEffect, useRef, useState } from 'react'
import type { BriefingDay } from '../../../../shared/records/briefing.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { isProgressUnfinished } from '../../shell/routines/runStatus.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { useWorkspaceTimezone } from '../../shell/state/workspaceTimezone.ts'

/** The briefing of a day, and the run that prepares it. */
export function useBriefing(date: string, today: string) {
  const { value, failure, refresh, changed } = useRefreshed(
    `briefing of ${date}`,
    () => BridgeClient.dailyBriefing(date),
    { stateIntervalMs: 1000, revision: useWorkspaceTimezone()?.effectiveTimezone },
  )
  useEffect(
    () =>
      BridgeClient.onBriefingChanged(({ localDates }) => {
        if (localDates.includes(date)) refresh()
      }),
    [date, refresh],
  )
  // The user may have closed a calendar to Tavrin, or opened it again.
  useEffect(() => BridgeClient.onCalendarChanged(changed), [changed])
  const { run, running, failure: refusal } = useAction<'prepare'>()
  const { runId, follow, refreshRun } = useBriefingRun(value, refresh)
  const [progress, setProgress] = useState<string | null>(null)
  useEffect(
    () =>
      BridgeClient.onRoutineProgress((event) => {
        if (event.occurrenceId !== runId || !event.routineIds.includes('daily-briefing')) return
        setProgress(`${event.currentStep} · ${event.message}`)
        if (!isProgressUnfinished(event)) refreshRun()
      }),
    [runId, refreshRun],
  )
  useReportViewed(value)

  const isPreparing = running !== null || runId !== null
  useEffect(() => {
    // The next run has words of its own.
    if (!isPreparing) setProgress(null)
  }, [isPreparing])
  const prepare = (rebuild = false) => {
    if (isPreparing) return
    // Without a date the coming days are prepared, too.
    const isWeek = date === today && !rebuild
    setProgress(isWeek ? 'Queuing the next seven days…' : 'Queuing this day’s briefing…')
    run(
      'prepare',
      async () => {
        follow(await BridgeClient.runRoutineNow('daily-briefing', isWeek ? [] : [date], rebuild))
        refresh()
      },
      describeFailure,
    )
  }
  return {
    day: value,
    failure: refusal ?? failure,
    refresh,
    /** Null while nobody prepares this day. */
    progress: isPreparing ? (progress ?? 'Preparing this day’s briefing…') : null,
    prepare,
  }
}

export type Briefing = ReturnType<typeof useBriefing>

const describeFailure = (error: unknown) => describeBridgeError(error, 'Unable to load briefing.')

/** The run that prepares the day: the one that the user began here, else the day's latest. */
function useBriefingRun(day: BriefingDay | undefined, refreshDay: () => void) {
  const [ownRunId, setOwnRunId] = useState<string | null>(null)
  const latestRunId = day?.latestRoutineOccurrenceId ?? null
  const isLatestActive =
    day?.latestRoutineState != null && isActiveOccurrence({ state: day.latestRoutineState })
  const candidate =
    ownRunId !== null && ownRunId !== latestRunId ? ownRunId : isLatestActive ? latestRunId : null
  const { value: run, refresh: refreshRun } = useRefreshed(
    candidate && `run ${candidate}`,
    () => BridgeClient.routineOccurrence(candidate!),
    { stateIntervalMs: 1000 },
  )
  const hasEnded = run === null || (run !== undefined && !isActiveOccurrence(run))
  useEffect(() => {
    if (hasEnded) refreshDay()
  }, [hasEnded, refreshDay])
  return {
    runId: hasEnded ? null : candidate,
    refreshRun,
    follow: (run: Parameters<typeof isActiveOccurrence>[0] & { occurrenceId: string }) =>
      setOwnRunId(isActiveOccurrence(run) ? run.occurrenceId : null),
  }
}

/** Tells the application once that the user has this briefing before them. */
function useReportViewed(day: BriefingDay | undefined) {
  const reported = useRef(new Set<string>())
  useEffect(() => {
    const { localDate, revision } = day?.snapshot ?? {}
    if (!localDate || !revision || reported.current.has(revision)) return
    // A window that nobody sees draws no frame.
    const frame = requestAnimationFrame(async () => {
      reported.current.add(revision)
      const { recorded } = await BridgeClient.markDailyBriefingViewed(localDate, revision).catch(
        () => ({ recorded: false }),
      )
      // The next reading reports it again.
      if (!recorded) reported.current.delete(revision)
    })
    return () => cancelAnimationFrame(frame)
  }, [day])
}
