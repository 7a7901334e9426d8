import type { MemoryValidationIssue } from '../shared/records/memoryRepository.ts'
import type { HealthScans } from './scans/HealthScans.ts'
import type { MemoryHealthWorkerClient } from './worker/MemoryHealthWorkerClient.ts'

/** Checks the memory and gives the first hundred of what was found, in the form of a plain check. */
export async function listIssues({
  scans,
  worker,
}: {
  scans: HealthScans
  worker: MemoryHealthWorkerClient
}): Promise<MemoryValidationIssue[]> {
  await scans.run({ trigger: 'manual' })
  const { items } = await worker.query({ states: ['open'], limit: 100 })
  return items.map(({ fingerprint, evidenceClass, ruleId, title, subjects, fixId }) => ({
    id: fingerprint,
    severity: evidenceClass === 'coverage' ? 'informational' : evidenceClass,
    code: ruleId,
    message: title,
    documentId: subjects[0]?.documentId ?? null,
    path: subjects[0]?.path ?? null,
    fixable: fixId !== null,
  }))
}
