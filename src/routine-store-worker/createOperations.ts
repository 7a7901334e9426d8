import type { RoutineStoreOperations } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from './database/RoutineDatabase.ts'
import { workspaceValueOperations } from './workspaceValueOperations.ts'

/** All operations, each group from its own folder. */
export function createOperations(database: RoutineDatabase): Partial<RoutineStoreOperations> {
  return {
    ...workspaceValueOperations(database),
  }
}
