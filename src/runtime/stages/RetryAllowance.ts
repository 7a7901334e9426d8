import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { RoutineStageError } from '../RoutineStageError.ts'

/** What a retry asks the model again: the evidence, and the way in which Tavrin asks. */
export interface AiPlan {
  evidenceRevision: string
  implementationRevision: string
}

const triesOfPlan = 2

/** How often the steps of one routine run may be tried again. */
export class RetryAllowance {
  #remaining: number
  #tries = new Map<string, number>()

  constructor(retries = 6) {
    this.#remaining = retries
  }

  /** Uses up one retry. The same question to the model is worth only two. */
  claim(plan?: AiPlan) {
    const revision = plan && revisionHash(plan)
    const tries = revision ? (this.#tries.get(revision) ?? 0) : 0
    if (this.#remaining === 0 || tries === triesOfPlan) {
      throw new RoutineStageError(
        'budget-reached',
        'The retry allowance was reached. Unfinished work can continue in another run.',
      )
    }
    this.#remaining--
    if (revision) this.#tries.set(revision, tries + 1)
  }
}

export function revisionHash({ evidenceRevision, implementationRevision }: AiPlan) {
  return sha256Hex(JSON.stringify([evidenceRevision, implementationRevision]))
}
