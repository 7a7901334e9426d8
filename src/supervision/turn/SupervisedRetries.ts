import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { AiPlan } from '../../runtime/stages/RetryAllowance.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { reserveRetry } from '../recovery/reserveRetry.ts'
import type { ExecutionScope } from './ExecutionScopes.ts'
import { rootWorks } from './runWorks.ts'
import type { TurnContext } from './TurnContext.ts'

/** The retry allowance of a turn whose attempts count for the whole recovery. */
export class SupervisedRetries {
  #context: TurnContext
  #run: RoutineOccurrence
  #scope: ExecutionScope | undefined

  constructor(context: TurnContext, run: RoutineOccurrence) {
    this.#context = context
    this.#run = run
    this.#scope = context.scopes.present
  }

  /** Uses up one retry of every work of the turn. Fails when one of them must wait first. */
  async claim(plan?: AiPlan) {
    const { buildVersion } = this.#context
    // Another version of Tavrin may ask better, so it may ask again.
    const buildPlan = plan && {
      ...plan,
      implementationRevision: sha256Hex(
        JSON.stringify([plan.implementationRevision, buildVersion]),
      ),
    }
    for (const work of await this.#works()) {
      this.#assertCurrent()
      if (await reserveRetry(this.#context, work, buildPlan)) continue
      const message = 'Recovery will continue after its next cooldown.'
      throw new RoutineStageError('budget-reached', message)
    }
    this.#assertCurrent()
  }

  async #works() {
    this.#assertCurrent()
    const { workspaceId, occurrenceId, retry } = this.#run
    const works = await this.#context.store.workForOccurrence(workspaceId, occurrenceId)
    const recovered = retry?.supervision?.workIds
    const claimed = recovered ? works.filter(({ id }) => recovered.includes(id)) : rootWorks(works)
    if (claimed.length && claimed.length >= (recovered?.length ?? 0)) return claimed
    throw new ProductError('cancelled', 'Routine admission is no longer available.')
  }

  #assertCurrent() {
    this.#context.scopes.assertCurrent(this.#scope)
  }
}
