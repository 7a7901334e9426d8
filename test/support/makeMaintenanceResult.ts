/*
 * Builds the result of a completed scan without findings or repairs and parses it with the schema,
 * so a default or an override that does not fit throws in the test that made it.
 */
import {
  type HealthMaintenanceResult,
  healthMaintenanceResultSchema,
} from '../../src/shared/records/memoryHealth.ts'

/** What a tidy answers that has found nothing to do. */
export function makeMaintenanceResult(fields: Partial<HealthMaintenanceResult>) {
  // One object serves for the counts and all four deltas.
  const none = { certain: 0, candidate: 0, coverage: 0 }
  const time = '2030-05-01T08:00:00.000Z'
  // The overrides replace fields of the outer object only. A test that gives `report` must give a
  // whole one, because its defaults are not merged in.
  return healthMaintenanceResultSchema.parse({
    report: {
      schemaVersion: 1,
      runId: 'scan-1',
      ruleSetVersion: '1',
      workspaceId: 'workspace-1',
      trigger: 'routine',
      status: 'completed',
      scanMode: 'full',
      sourceSnapshotHash: 'a'.repeat(64),
      startedAt: time,
      completedAt: time,
      counts: none,
      deltaCounts: { new: none, persisting: none, reopened: none, resolved: none },
      baselineReset: false,
      scannedDocuments: 2,
      changedPaths: [],
      repairReceiptIds: [],
      adjudication: { queued: 0, completed: 0, failed: 0 },
      message: '',
    },
    repaired: 0,
    highImpactRepaired: 0,
    repairFailed: 0,
    adjudicated: 0,
    adjudicationFailed: 0,
    remainingCandidates: 0,
    ...fields,
  })
}
