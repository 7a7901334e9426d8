import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { CompletionEvidence } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { matchesRecoveryTarget } from '../issues/matchesRecoveryTarget.ts'

interface Settlement {
  issue_id: string
  target_key: string
  completed_at: string
  source_id: string
}

/**
 * What proves that the work of a recovery is done: its notice was settled after the failure, or that
 * of another run that had failed on the same target.
 */
function completionEvidence(database: RoutineDatabase, workId: string): CompletionEvidence | null {
  const work = database.supervision.read('work', workId)
  const { issueId, recoveryTarget, failureObservedAt, sourceOccurrenceId } = work?.checkpoint ?? {}
  const isRecovery = recoveryTarget === null || typeof recoveryTarget === 'string'
  if (!work || typeof issueId !== 'string' || !isRecovery) return null
  const failedAt = typeof failureObservedAt === 'string' ? failureObservedAt : work.admittedAt

  const settlements = database.sql
    .prepare(
      `SELECT * FROM settlements WHERE workspace = ? AND target_key = ? AND observed_time > ?
        ORDER BY observed_time DESC, issue_id`,
    )
    .all(work.workspaceId, JSON.stringify(recoveryTarget), Date.parse(failedAt)) as Settlement[]
  const own = settlements.find((settlement) => settlement.issue_id === issueId)
  if (own) return evidenceOf(own)
  if (recoveryTarget === null || typeof sourceOccurrenceId !== 'string') return null

  const source = database.findTrackedRun(sourceOccurrenceId)
  const other = settlements.find(({ source_id, issue_id }) =>
    matchesRecoveryTarget(work, source, database.findTrackedRun(source_id), issue_id),
  )
  return other ? evidenceOf(other) : null
}

const batchSchema = z
  .array(z.string().min(1))
  .min(1)
  .max(128)
  .refine((ids) => new Set(ids).size === ids.length)

/** The same for many works, with the revision of the store for which it holds. */
export function completionEvidenceBatch(database: RoutineDatabase, workIds: string[]) {
  if (!batchSchema.safeParse(workIds).success) {
    throw new ProductError('validation-failed', 'Invalid completion evidence batch.')
  }
  const entries = workIds.map((workId) => ({
    workId,
    evidence: completionEvidence(database, workId),
  }))
  // Read last: reading mends records, which raises it.
  return { revision: database.config('revision') ?? 0, entries }
}

function evidenceOf({ source_id, completed_at, target_key }: Settlement): CompletionEvidence {
  return {
    revision: JSON.stringify([source_id, completed_at, target_key]),
    completedAt: completed_at,
  }
}
