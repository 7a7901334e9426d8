import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { BriefingStage } from '../../shared/records/briefing.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { type BriefingContinuation, briefingStageProblem } from './failures.ts'

interface About {
  localDate: string
  providerId: string
}

/** What has gone wrong in one briefing, while the rest of it went on. */
export class GenerationTroubles {
  /** Sentences for the user. */
  readonly reasons: string[] = []
  retryRequired = false
  problem: RoutineProblem | undefined
  #about: About
  #first: unknown

  constructor(about: About) {
    this.#about = about
  }

  note(failure: unknown, stage: BriefingStage, progress?: { completed: number; total: number }) {
    this.#first ??= failure
    this.retryRequired = true
    const about = { ...this.#about, stage, ...(progress && { progress }) }
    this.problem = briefingStageProblem(failure, about)
  }

  /** A turn that has no more time ends with what has failed in it, if anything has. */
  continueLater(continuation: BriefingContinuation): never {
    if (this.#first) throw this.#first
    if (!this.retryRequired) throw continuation
    const message = 'Briefing source work remains unfinished.'
    throw new RoutineStageError('incomplete-coverage', message)
  }
}
