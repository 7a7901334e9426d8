import { ProductError } from '../shared/errors/ProductError.ts'
import type { LinkedInTurn } from './LinkedInTurn.ts'

/** The turn that counts: a newer one takes the place of an older one, which may save nothing more. */
export class LatestTurn {
  #turn: LinkedInTurn | undefined

  is(turn: LinkedInTurn) {
    return this.#turn === turn
  }

  async run<Result>(turn: LinkedInTurn, work: () => Promise<Result>) {
    this.#turn = turn
    try {
      return await work()
    } finally {
      if (this.#turn === turn) this.#turn = undefined
    }
  }

  stop() {
    this.#turn?.window.controller.abort(new ProductError('cancelled', 'LinkedIn work was stopped.'))
  }
}
