import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { pruneSamples } from '../metrics/pruneSamples.ts'
import { pruneEvidence } from '../proofs/pruneEvidence.ts'
import { pruneResultHeads } from '../runs/resultHeads.ts'
import { pruneRecords } from './pruneRecords.ts'
import { restoreSnapshot } from './restoreSnapshot.ts'
import { writeSnapshot } from './writeSnapshot.ts'

type Operations = Pick<RoutineStoreOperations, 'prune' | 'snapshot' | 'restore'>

/** What keeps the database small, and takes it to another place. */
export function upkeepOperations(database: RoutineDatabase): Operations {
  return {
    prune(boundary) {
      if (Number.isNaN(Date.parse(boundary))) {
        throw new ProductError('validation-failed', 'Invalid routine retention boundary.')
      }
      // A key that was changed in an index shows nowhere else, until another one is damaged as well.
      database.sql.exec('REINDEX')
      return database.transaction(() => {
        // What is damaged must be judged by what it says, or be fenced and stay.
        database.supervision.repairDamaged()
        database.records.repairDamaged()
        const count = pruneRecords(database, boundary)
        const workspaceId = database.config('workspaceId')
        if (workspaceId !== null) {
          pruneResultHeads(database, workspaceId)
          pruneSamples(database.sql, workspaceId, boundary)
        }
        pruneEvidence(database)
        return count
      })
    },

    snapshot: (path) => writeSnapshot(database, path),
    restore: (path, workspaceId) => restoreSnapshot(database, path, workspaceId),
  }
}
