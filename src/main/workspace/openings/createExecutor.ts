import { RoutineExecutor } from '../../../routines/executor/RoutineExecutor.ts'
import { RoutineHandlerRegistry } from '../../../routines/handlers/RoutineHandlerRegistry.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineWorkRegistry } from '../../../supervision/turn/RoutineWorkRegistry.ts'
import { SourceAccessGate } from '../../../supervision/turn/SourceAccessGate.ts'
import { readRoutinePolicy } from '../readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** What routines do. Whoever builds the work of one registers its handler here. */
export function createExecutor(
  opening: WorkspaceOpening,
  store: RoutineStore,
  works: RoutineWorkRegistry,
) {
  const { desktop, runtime, memory } = opening.application
  const { clock } = desktop
  return new RoutineExecutor({
    ...{ store, clock, memory, works },
    policy: () => readRoutinePolicy(opening),
    handlers: new RoutineHandlerRegistry(),
    maintenance: opening.services.health?.tidy,
    sourceAccess: new SourceAccessGate(store, clock),
    runtime: runtime.registry,
  })
}
