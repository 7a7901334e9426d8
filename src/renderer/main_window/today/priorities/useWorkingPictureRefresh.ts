/*
 * Starts a refresh of the priorities and follows it through two sources: a reading of the routine
 * queue and overview, and progress events from the bridge. The reading decides which run is shown;
 * an event only adds its phase to that run. An event that ends a run asks for a new reading, and a
 * completed run found there sets off `onFinished`.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { RoutineProgressEvent } from '../../../../shared/records/routineOverview.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { isAlreadyRecoveredConflict, stepErrorMessage } from '../../shell/client/bridgeErrors.ts'
import { isProgressUnfinished } from '../../shell/routines/runStatus.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import type { RefreshState } from './refreshTexts.ts'

type Run = Pick<RefreshState, 'occurrence' | 'waitingReason'>

/**
 * Has the priorities prepared again, and follows that to its end.
 * @param onFinished There are new ones to read.
 */
export function useWorkingPictureRefresh(onFinished: () => void) {
  const reading = useRefreshed('priorities refresh', readRun, { stateIntervalMs: 1000 })
  const { occurrence, waitingReason } = reading.value ?? { occurrence: null, waitingReason: null }
  const progress = useProgress(reading.refresh)
  // An event counts only while it belongs to the run that was read and neither of them has ended.
  // A late event of an earlier run therefore can't give its phase to the next one.
  const isCurrent =
    progress !== null &&
    progress.occurrenceId === occurrence?.occurrenceId &&
    isActiveOccurrence(occurrence) &&
    isProgressUnfinished(progress)

  // Calls the latest callback without being a dependency, so a parent that passes a new function
  // on each render doesn't hear of the same run twice.
  const finish = useEffectEvent(onFinished)
  // The id, not a flag, lets a second completed run be told from the first. A run that had already
  // completed at the first reading is reported too.
  const finishedId = occurrence?.state === 'completed' ? occurrence.occurrenceId : null
  useEffect(() => {
    if (finishedId) finish()
  }, [finishedId])

  const { run, running, failure } = useAction<'refresh'>()
  const state: RefreshState = {
    isStarting: running !== null,
    occurrence,
    // It has begun since the queue was read.
    waitingReason: isCurrent ? null : waitingReason,
    phase: isCurrent ? progress.phase : null,
  }
  return {
    state,
    failure: failure ?? reading.failure,
    refresh: () =>
      run(
        'refresh',
        async () => {
          try {
            const started = await BridgeClient.refreshWorkingPicture()
            // Shows the new run at once, before the queue is read again.
            reading.take({ occurrence: started, waitingReason: null })
          } catch (error) {
            // Such a conflict isn't shown as a failure; the reading below finds out what is going
            // on.
            if (!isAlreadyRecoveredConflict(error)) throw error
          }
          reading.refresh()
        },
        stepErrorMessage,
      ),
  }
}

const isMeant = ({ routineIds }: { routineIds: string[] }) => routineIds.includes('working-picture')

/** The refresh that runs or waits, else the last one that has ended. */
async function readRun(): Promise<Run> {
  const [queue, overview] = await Promise.all([
    BridgeClient.routineQueue(),
    BridgeClient.routineOverview(),
  ])
  const running = queue.running.find(isMeant)
  const queued = queue.queued.find((entry) => isMeant(entry.occurrence))
  // A running occurrence goes before a queued one, and the latest result counts only when there is
  // neither.
  if (running || !queued)
    return {
      occurrence: running ?? overview.latestResults.find(isMeant) ?? null,
      waitingReason: null,
    }
  return queued
}

function useProgress(refresh: () => void) {
  const [progress, setProgress] = useState<RoutineProgressEvent | null>(null)
  useEffect(
    () =>
      BridgeClient.onRoutineProgress((event) => {
        if (!isMeant(event)) return
        setProgress(event)
        // The phase of an ended run is of no use, but its outcome has to be read.
        if (!isProgressUnfinished(event)) refresh()
      }),
    [refresh],
  )
  return progress
}
