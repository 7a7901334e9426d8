import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import { type CaptureObservation, mostObservations } from '../captureRecords.ts'

interface Extent {
  range: RoutineHistoryRange
  /** Up to then, all was captured before. */
  done: string | null
}

/**
 * After a long absence there may be more than a pass can hold. It then ends earlier, and the next one
 * goes on from there. What comes before the last pass is looked at again only when there is room.
 */
export function cutEvidence(observations: CaptureObservation[], { range, done }: Extent) {
  if (observations.length <= mostObservations) return { observations, range }
  const timeOf = ({ evidenceTemplate, occurredAt }: CaptureObservation) =>
    Math.max(Date.parse(evidenceTemplate?.occurredAt ?? occurredAt), Date.parse(range.from))
  const byTime = observations.toSorted((a, b) => timeOf(a) - timeOf(b))
  const fresh = byTime.filter((one) => !done || timeOf(one) > Date.parse(done))
  if (fresh.length <= mostObservations)
    return { observations: byTime.slice(-mostObservations), range }
  const end = Math.min(timeOf(fresh[mostObservations - 1]!), Date.parse(range.through))
  const through = new Date(Math.max(end, Date.parse(range.from) + 1)).toISOString()
  return { observations: fresh.slice(0, mostObservations), range: { from: range.from, through } }
}
