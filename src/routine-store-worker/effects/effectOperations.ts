/*
 * Answers the three read requests about effects and their rollbacks. Each parses its query first,
 * then has workOf confirm that the reader knows the current work, and only then reads the rows,
 * which are checked against that work.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  effectPageQuerySchema,
  effectRollbackQuerySchema,
  rollbackPageQuerySchema,
} from '../../shared/node/supervision/effectRecovery.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { readIntentPage } from './effectIntents.ts'
import { readRollback, readRollbackPage } from './effectRollbacks.ts'

type Operations = Pick<
  RoutineStoreOperations,
  'effectPage' | 'effectRollback' | 'effectRollbackPage'
>

/**
 * The part of each query that says which state of the work its sender has seen.
 */
interface Reader {
  workId: string
  generation: number
  revision: number
}

/**
 * The recorded effects of a work, for whoever has read it: when the work has changed since, the reader
 * must read it again first.
 */
export function effectOperations(database: RoutineDatabase): Operations {
  const workOf = ({ workId, generation, revision }: Reader) => {
    const work = database.supervision.read('work', workId)
    if (!work) throw new ProductError('uncertain-outcome', 'Routine mutation owner is unavailable.')
    // Both numbers must match exactly: a reader at revision 7 gets 'conflict' once the work is at
    // 8, since pages from two states would not fit together.
    if (work.generation === generation && work.revision === revision) return work
    throw new ProductError('conflict', 'Routine mutation evidence changed.')
  }
  return {
    effectPage(query) {
      const request = effectPageQuerySchema.parse(query)
      return readIntentPage(database, workOf(request), request)
    },
    effectRollback(query) {
      const request = effectRollbackQuerySchema.parse(query)
      return readRollback(database, workOf(request), request.sequence)
    },
    effectRollbackPage(query) {
      const request = rollbackPageQuerySchema.parse(query)
      return readRollbackPage(database, workOf(request), request)
    },
  }
}
