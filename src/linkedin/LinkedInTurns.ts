import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import type { RoutineProblem } from '../shared/records/routineProgress.ts'
import { LinkedInTurn, type TurnKind, type TurnNeeds } from './LinkedInTurn.ts'

interface Needs extends TurnNeeds {
  changed(): void
}

export interface TurnWork {
  run(): Promise<RoutineHandlerResult>
  /** Only while the user still wants it, also after the turn's time is over. */
  saveProblem(problem: RoutineProblem): Promise<void>
}

/** The turns of one routine. A newer one takes the place of an older one, which may save nothing more. */
export class LinkedInTurns {
  #needs: Needs
  #kind: TurnKind
  #latest: LinkedInTurn | undefined

  constructor(needs: Needs, kind: TurnKind) {
    this.#needs = needs
    this.#kind = kind
  }

  async run(
    request: RoutineHandlerRequest,
    targetId: string,
    begin: (turn: LinkedInTurn) => TurnWork,
  ) {
    const needs = { ...this.#needs, kind: this.#kind, targetId }
    const turn = new LinkedInTurn(request, needs, () => this.#latest === turn)
    this.#latest = turn
    try {
      return await turn.perform(begin(turn))
    } finally {
      if (this.#latest === turn) this.#latest = undefined
      this.#needs.changed()
    }
  }

  stop() {
    const reason = new ProductError('cancelled', 'LinkedIn work was stopped.')
    this.#latest?.window.controller.abort(reason)
  }
}
