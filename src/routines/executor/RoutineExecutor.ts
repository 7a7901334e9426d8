/*
 * Decides whether a routine can be run here and wraps each turn in the scope it needs before
 * performTurn does the work. Progress events from the turns pass through one shared set of notices
 * to the listeners.
 */
import { Notices } from '../../shared/Notices.ts'
import { runProviderFree } from '../../shared/node/runProviderFree.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'
import {
  isLocalOnlyContinuation,
  isMemoryReview,
  type RoutineId,
} from '../../shared/records/routines.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import type { RoutineExecution, RoutineTurn } from '../RoutineExecution.ts'
import { type ExecutorNeeds, performTurn } from './performTurn.ts'

/** Does the work of the open workspace's routines. */
export class RoutineExecutor implements RoutineExecution {
  #needs: ExecutorNeeds
  #notices = new Notices<{ progress(event: RoutineProgressEvent): void }>()

  constructor(needs: ExecutorNeeds) {
    this.#needs = needs
  }

  handles(routineId: RoutineId) {
    const { handlers, maintenance, reviews } = this.#needs
    const kind = BuiltInRoutines.find(({ id }) => id === routineId)?.handlerKind
    // Memory maintenance is not looked up among the handlers: it needs its own dependency, and a
    // memory review needs the reviews as well. An unknown routine has no kind and gives false.
    if (kind !== 'memory-maintenance') return kind !== undefined && handlers.has(kind)
    return maintenance !== undefined && (!isMemoryReview(routineId) || reviews !== undefined)
  }

  run(turn: RoutineTurn) {
    const perform = () =>
      performTurn(turn, this.#needs, (event) => this.#notices.emit('progress', event))
    // A turn that only finishes saved work runs without access to the AI provider.
    const isLocal = isLocalOnlyContinuation(turn.occurrence)
    return this.#needs.works.withExecutionScope(
      isLocal ? () => runProviderFree(perform) : perform,
      () => turn.isCurrent(),
    )
  }

  onProgress(listener: (event: RoutineProgressEvent) => void) {
    return this.#notices.on('progress', listener)
  }
}
