import { randomUUID } from 'node:crypto'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { HealthActivityEvent } from '../shared/records/memoryHealth.ts'
import type { MemoryHealthWorkerClient } from './worker/MemoryHealthWorkerClient.ts'

type Activity = Pick<HealthActivityEvent, 'type' | 'outcome' | 'title' | 'detail'> &
  Partial<Pick<HealthActivityEvent, 'runId' | 'findingFingerprint'>>

/** Adds a line to what the user can read about memory health. No work fails for the want of it. */
export async function noteActivity(worker: MemoryHealthWorkerClient, activity: Activity) {
  const event = {
    eventId: randomUUID(),
    occurredAt: new Date().toISOString(),
    runId: null,
    findingFingerprint: null,
    ...activity,
    detail: activity.detail.slice(0, 2000),
  }
  await worker
    .recordActivity(event)
    .catch((failure) => diagnostics.capture('maintenance.failed', failure))
}
