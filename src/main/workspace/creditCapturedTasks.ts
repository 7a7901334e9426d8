import { valueOutcome } from '../../valueMetrics/valueOutcome.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'

/** Who has put a task on the list that the user didn't write there. */
type CaptureMode = 'assistant' | 'automatic' | 'review'

/** Counts the time that it took nobody to write these tasks down. Takes the ids of what was placed. */
export function creditCapturedTasks(
  { services, application }: WorkspaceOpening,
  ids: string[],
  capture: CaptureMode,
) {
  const { metrics } = services
  if (!ids.length || !metrics) return
  const kind = 'obligation.commitment.captured'
  const occurredAt = application.desktop.clock.now().toISOString()
  const outcomes = ids.map((id) =>
    valueOutcome({
      kind,
      sourceFeature: 'obligations.capture',
      occurredAt,
      deduplicationParts: [kind, capture, id],
      facts: { capture },
    }),
  )
  metrics.recordSafely(outcomes)
}
