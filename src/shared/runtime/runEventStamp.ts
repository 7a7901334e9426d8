import type { RunRequest } from '../records/runRequests.ts'
import type { RunEvent } from '../records/runs.ts'

type Stamp = 'schemaVersion' | 'runId' | 'mode' | 'sequence' | 'occurredAt' | 'parentRunId'
type Unstamped<T> = T extends unknown ? Omit<T, Stamp> : never
/** An event without the fields that all events of a run have in common. */
export type RunEventContent = Unstamped<RunEvent>

/** Gives each event of one run those fields, and the next number. */
export function runEventStamp(
  { runId, mode = 'interactive', parentRunId }: Pick<RunRequest, 'runId' | 'mode' | 'parentRunId'>,
  sequence = 0,
) {
  return (content: RunEventContent): RunEvent => ({
    schemaVersion: 1,
    runId,
    mode,
    sequence: sequence++,
    occurredAt: new Date().toISOString(),
    parentRunId: parentRunId ?? null,
    // Last, since each field that is added to a copy takes twenty times as long as the copy itself.
    ...content,
  })
}
