/*
 * Joins the operation groups into one object, whose own keys are the names that `OpenStore.run`
 * accepts. All groups are given the same database, so they work on one connection. `OpenStore`
 * calls this again after a rebuild, because the earlier groups were given the database it has
 * closed.
 */
import type { RoutineStoreOperations } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from './database/RoutineDatabase.ts'
import { effectOperations } from './effects/effectOperations.ts'
import { issueOperations } from './issues/issueOperations.ts'
import { metricsOperations } from './metrics/metricsOperations.ts'
import { receiptOperations } from './proofs/receiptOperations.ts'
import { reviewOperations } from './proofs/reviewOperations.ts'
import { stageOperations } from './proofs/stageOperations.ts'
import { admissionOperations } from './runs/admissionOperations.ts'
import { historyOperations } from './runs/historyOperations.ts'
import { preferenceOperations } from './runs/preferenceOperations.ts'
import { runOperations } from './runs/runOperations.ts'
import { upkeepOperations } from './upkeep/upkeepOperations.ts'
import { supervisionOperations } from './work/supervisionOperations.ts'
import { workOperations } from './work/workOperations.ts'
import { workspaceValueOperations } from './workspaceValueOperations.ts'

/** All operations, each group from its own folder. */
export function createOperations(database: RoutineDatabase): RoutineStoreOperations {
  // Where two groups use the same name, the later one replaces the earlier without an error. `run`
  // calls an operation without its object, so none can rely on `this`.
  return {
    ...workspaceValueOperations(database),
    ...preferenceOperations(database),
    ...runOperations(database),
    ...admissionOperations(database),
    ...historyOperations(database),
    ...issueOperations(database),
    ...workOperations(database),
    ...supervisionOperations(database),
    ...effectOperations(database),
    ...metricsOperations(database),
    ...receiptOperations(database),
    ...reviewOperations(database),
    ...stageOperations(database),
    ...upkeepOperations(database),
  }
}
