import type { RoutineExecution, RoutineTurn } from '../../src/routines/RoutineExecution.ts'
import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineOccurrence } from '../../src/shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../src/shared/records/routineOverview.ts'
import type { RoutineId } from '../../src/shared/records/routines.ts'

/** What a turn makes of its run. Without an answer, the run has completed. */
export type Script = (turn: RoutineTurn) => Promise<Partial<RoutineOccurrence> | undefined>

/** Does what a test says in place of the work of routines, and keeps the runs in a real store. */
export class ScriptedExecution implements RoutineExecution {
  script: Script = async () => undefined
  /** The routines that have no work yet. */
  missing = new Set<RoutineId>()
  /** The turns so far. */
  readonly turns: RoutineOccurrence[] = []
  /** The most turns that ever lasted at the same time. */
  mostAtOnce = 0
  #lasting = 0
  #store: RoutineStore
  #listeners = new Set<(event: RoutineProgressEvent) => void>()

  constructor(store: RoutineStore) {
    this.#store = store
  }

  handles(routineId: RoutineId) {
    return !this.missing.has(routineId)
  }

  async run(turn: RoutineTurn) {
    const startedAt = turn.occurrence.dispatch!.startedAt!
    const running = { ...turn.occurrence, state: 'running', startedAt } as const
    this.turns.push(turn.occurrence)
    this.mostAtOnce = Math.max(this.mostAtOnce, ++this.#lasting)
    turn.signal.addEventListener('abort', () => this.#lasting--)
    await this.#store.recordOccurrence(running)
    const result = (await this.script(turn)) ?? { state: 'completed', completedAt: startedAt }
    const ended: RoutineOccurrence = { ...running, ...result }
    if (!turn.signal.aborted) this.#lasting--
    await this.#store.recordOccurrence(ended)
    return ended
  }

  onProgress(listener: (event: RoutineProgressEvent) => void) {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  report(event: RoutineProgressEvent) {
    for (const listener of this.#listeners) listener(event)
  }
}
