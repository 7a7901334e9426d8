import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  effectPageQuerySchema,
  effectPlanQuerySchema,
  effectReceiptQuerySchema,
  rollbackPageQuerySchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import { type WorkRecord, workRecordSchema } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { readIntentPage } from './effectIntents.ts'
import { readEffectReceipt } from './effectReceipts.ts'
import { readRecoveryRecord, readRollbackPage } from './recoveryRecords.ts'

type Operations = Pick<
  RoutineStoreOperations,
  'effectPage' | 'effectReceipt' | 'readEffectPlan' | 'effectRollbackPage'
>

/**
 * The recorded effects of a work, for whoever has read it: when the work has changed since, the reader
 * must read it again first.
 */
export function effectOperations(database: RoutineDatabase): Operations {
  const readWork = (workId: string) => database.supervision.read('work', workId)
  return {
    effectPage(query) {
      const request = effectPageQuerySchema.parse(query)
      const work = readWork(request.workId)
      if (!work) {
        throw new ProductError('uncertain-outcome', 'Routine mutation owner is unavailable.')
      }
      assertUnchanged(work, request, 'Routine mutation evidence changed.')
      return readIntentPage(database, work, request)
    },
    effectReceipt(query) {
      const request = effectReceiptQuerySchema.parse(query)
      const work = workRecordSchema.parse(readWork(request.workId))
      assertUnchanged(work, request, 'Routine receipt verification changed.')
      return readEffectReceipt(database, work, request)
    },
    readEffectPlan(query) {
      const request = effectPlanQuerySchema.parse(query)
      const work = workRecordSchema.parse(readWork(request.workId))
      const changed = 'Canonical recovery ownership changed.'
      assertUnchanged(work, request, changed)
      if ((request.recordGeneration ?? 0) > work.generation) {
        throw new ProductError('conflict', changed)
      }
      return readRecoveryRecord(database, work, request)
    },
    effectRollbackPage(query) {
      const request = rollbackPageQuerySchema.parse(query)
      const work = workRecordSchema.parse(readWork(request.workId))
      assertUnchanged(work, request, 'Rollback history ownership changed.')
      return readRollbackPage(database, work, request)
    },
  }
}

function assertUnchanged(
  work: WorkRecord,
  { generation, revision }: { generation: number; revision: number },
  message: string,
) {
  if (work.generation !== generation || work.revision !== revision) {
    throw new ProductError('conflict', message)
  }
}
