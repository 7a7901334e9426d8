import { routineFailureCode } from '../../runtime/stages/failureCodes.ts'
import { extractRetryNotBefore } from '../../shared/errors/extractRetryNotBefore.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { storageDelay } from '../../shared/recoveryDelays.ts'

/** What no document is to blame for. */
const outside = ['authentication', 'network', 'runtime-unavailable', 'usage-exhausted']
/** The document may be to blame, or the provider. */
const unclear = ['provider', 'timeout']
const mostTries = 4

/**
 * Keeps the library from asking an AI that can't answer: one allowance that is used up would otherwise
 * fail thousands of documents.
 */
export class AiRest {
  /** In milliseconds since the epoch. */
  #until = 0
  #isNamed = false
  #failuresInARow = 0
  #answers = 0
  /** How many answers there were when the AI first failed for a document, and how often it has. */
  #suspects = new Map<string, { answers: number; failures: number }>()

  get until() {
    return this.#until > Date.now() ? this.#until : null
  }

  /** Something has changed, so another try is worth it. */
  end() {
    this.#until = 0
  }

  /** After a while, that may be so; not before the time that the provider has named. */
  endUnlessNamed() {
    if (!this.#isNamed) this.end()
  }

  answered(itemId: string) {
    this.#answers += 1
    this.#failuresInARow = 0
    this.#suspects.delete(itemId)
  }

  /** Whether the document should wait, since it isn't to blame. Then others had better wait, too. */
  begin(itemId: string, failure: unknown) {
    if (!(failure instanceof ProductError)) return false
    const named = extractRetryNotBefore(failure)
    const code = routineFailureCode(failure)
    const isOutside = named !== undefined || outside.includes(code)
    if (!isOutside && !(unclear.includes(code) && this.#mayBeInnocent(itemId))) return false
    this.#failuresInARow += 1
    const pause = storageDelay('library-analysis', this.#failuresInARow)
    this.#isNamed = named !== undefined
    this.#until = named ? Date.parse(named) : Date.now() + pause
    return true
  }

  /** Not when others were answered meanwhile, or it has had its chances. */
  #mayBeInnocent(itemId: string) {
    const suspect = this.#suspects.get(itemId) ?? { answers: this.#answers, failures: 0 }
    suspect.failures += 1
    this.#suspects.set(itemId, suspect)
    return suspect.answers === this.#answers && suspect.failures <= mostTries
  }
}
