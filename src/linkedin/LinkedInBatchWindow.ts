import type {
  RoutineExecutionContext,
  RoutineHandlerRequest,
} from '../routines/handlers/RoutineHandler.ts'
import { RoutineStageError } from '../runtime/RoutineStageError.ts'
import { hasTimeFor, timeLeft } from '../runtime/stages/stageBudgets.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { timeLimit } from '../shared/timeLimit.ts'
import { LinkedInBudgets } from './LinkedInBudgets.ts'

/** There is too little time left for the next step: it belongs to the next turn. */
export class LinkedInContinuation extends Error {
  override readonly name = 'LinkedInContinuation'

  constructor() {
    super('LinkedIn work will continue in a fresh dispatch.')
  }
}

/** What the runs of a turn are held to. */
export interface WindowExecution
  extends Pick<RoutineExecutionContext, 'deadlineAt' | 'now' | 'retries' | 'stages'> {
  commitGuard: { assertCurrent(): Promise<void> }
}

/** The time of one turn, and all that may end it earlier. */
export class LinkedInBatchWindow {
  readonly execution: WindowExecution
  readonly signal: AbortSignal
  readonly controller = new AbortController()
  #request: Pick<RoutineHandlerRequest, 'signal' | 'execution'>
  #assertSelection: () => void

  /** `assertSelection` fails once the user has selected another account. */
  constructor(
    request: Pick<RoutineHandlerRequest, 'signal' | 'execution'>,
    assertSelection: () => void,
  ) {
    const { now, retries, stages, deadlineAt } = request.execution
    this.#request = request
    this.#assertSelection = assertSelection
    this.execution = {
      now,
      retries,
      stages,
      deadlineAt: Math.min(now().getTime() + LinkedInBudgets.batchMs, deadlineAt),
      commitGuard: { assertCurrent: () => this.assertCurrent() },
    }
    const left = Math.max(1, Math.ceil(timeLeft(this.execution)))
    this.signal = AbortSignal.any([request.signal, this.controller.signal, timeLimit(left)])
  }

  /** The turn was cancelled, or its routine was stopped. */
  get isStopped() {
    return this.#request.signal.aborted || this.controller.signal.aborted
  }

  /** Whether the turn may still save what it has found, also when its time is over. */
  async assertOwner() {
    this.#assertNotStopped()
    await this.#request.execution.commitGuard.assertCurrent()
    this.#assertSelection()
    this.#assertNotStopped()
  }

  async assertCurrent() {
    await this.assertOwner()
    if (!this.signal.aborted && timeLeft(this.execution) > 0) return
    throw new RoutineStageError('timeout', 'LinkedIn work reached its admitted time limit.')
  }

  canStart(budgetMs: number) {
    return hasTimeFor(this.execution, budgetMs)
  }

  /** Stands before each step that takes as long as this. */
  async reserve(budgetMs: number) {
    await this.assertOwner()
    if (!this.canStart(budgetMs)) throw new LinkedInContinuation()
    await this.assertCurrent()
  }

  retire() {
    this.controller.abort(new ProductError('cancelled', 'LinkedIn dispatch ended.'))
  }

  #assertNotStopped() {
    this.#request.signal.throwIfAborted()
    this.controller.signal.throwIfAborted()
  }
}
