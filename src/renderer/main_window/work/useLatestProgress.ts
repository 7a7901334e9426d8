import { useEffect, useState } from 'react'
import type {
  RoutineOverview,
  RoutineProgressEvent,
} from '../../../shared/records/routineOverview.ts'
import { BridgeClient } from '../shell/client/BridgeClient.ts'
import { isProgressUnfinished, isProgressWaiting } from '../shell/routines/runStatus.ts'

/** Where the run stands that was last heard of, and the way to forget it. */
export function useLatestProgress() {
  const [last, setLast] = useState<RoutineProgressEvent | null>(null)
  useEffect(() => BridgeClient.onRoutineProgress(setLast), [])
  return [last, () => setLast(null)] as const
}

/** The run at work that was last heard of, or else another one. */
export function findRunning(
  last: RoutineProgressEvent | null,
  overview: RoutineOverview | undefined,
): RoutineProgressEvent | null {
  if (last && isProgressUnfinished(last) && !isProgressWaiting(last)) return last
  const running = overview?.active.find(
    ({ state, occurrenceId }) => state === 'running' && occurrenceId !== last?.occurrenceId,
  )
  if (!running?.progress) return null
  const { occurrenceId, routineIds, progress } = running
  return { occurrenceId, routineIds, ...progress }
}
