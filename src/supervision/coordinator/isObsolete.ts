import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { AccessInspection } from '../recovery/AccessInspector.ts'
import { dependencyResource } from '../recovery/workDependencies.ts'

/** Whether a work is of no use to anybody since the user has changed accounts or their permissions. */
export function isObsolete(work: WorkRecord, { obsolete }: AccessInspection) {
  const { effect, effectSummary, state } = work
  if (!obsolete || effect === 'external-mutation') return false
  // What may still have to be taken back is no matter of access.
  if (state === 'reconcile' || effectSummary.count > 0) return false
  return (
    obsolete === 'runtime-account' || (effect === 'read-only' && dependencyResource(work) !== null)
  )
}
