/*
 * Assembles the routine executor from the opening, the routine store and the registry of works.
 * The `tidy` of health and the reviews are looked up once, at this moment, so health has to be
 * open and its decisions port set before this runs, or the executor goes without them.
 */
import { RoutineExecutor } from '../../../routines/executor/RoutineExecutor.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { SteadyClock } from '../../../shared/node/storage/SteadyClock.ts'
import type { RoutineWorkRegistry } from '../../../supervision/turn/RoutineWorkRegistry.ts'
import { SourceAccessGate } from '../../../supervision/turn/SourceAccessGate.ts'
import { readRoutinePolicy } from '../readRoutinePolicy.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createReviews } from './createReviews.ts'
import { prepareSources } from './prepareSources.ts'

/** What routines do. Their handlers come from `opening.routineWork`. */
export function createExecutor(
  opening: WorkspaceOpening,
  store: RoutineStore,
  works: RoutineWorkRegistry,
) {
  const { desktop, runtime, memory } = opening.application
  const { clock } = desktop
  return new RoutineExecutor({
    store,
    clock,
    memory,
    works,
    // A function, so that a policy changed later counts without a new executor.
    policy: () => readRoutinePolicy(opening),
    handlers: opening.routineWork,
    steadyClock: new SteadyClock(desktop.application.folders.userData, clock),
    maintenance: opening.services.health?.tidy,
    reviews: createReviews(opening, store),
    sourceAccess: new SourceAccessGate(store, clock),
    sources: prepareSources(opening),
    runtime: runtime.registry,
  })
}
