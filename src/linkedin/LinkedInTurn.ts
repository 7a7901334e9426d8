import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../routines/handlers/RoutineHandler.ts'
import { routineBatchSize } from '../runtime/stages/routineBatchSize.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../shared/node/runProviderFree.ts'
import type { DiagnosticEvent } from '../shared/records/diagnosticEvents.ts'
import type { LinkedInAccount } from '../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../shared/records/routineProgress.ts'
import { routineProblem, routineProblemForFailure } from '../shared/routines/routineProblem.ts'
import type { LinkedInRequest } from './browser/runLinkedInBrowserStage.ts'
import { LinkedInAccessError, linkedInAccessProblem } from './LinkedInAccessError.ts'
import type { LinkedInAccountSelection } from './LinkedInAccountSelection.ts'
import { LinkedInBatchWindow, LinkedInContinuation } from './LinkedInBatchWindow.ts'
import { LinkedInBudgets } from './LinkedInBudgets.ts'
import type { LinkedInRoutineId } from './LinkedInRoutineId.ts'

/** Counts what the runs of a turn read in the browser, and refuses more than they may. */
interface ReadBudget {
  remainingReads: number
  attach(runId: string): Promise<void>
  close(): void
}

export interface TurnNeeds {
  accounts: LinkedInAccountSelection
  openReads(options: {
    mostReads: number
    deadlineAt: number
    now(): Date
    signal: AbortSignal
  }): ReadBudget
}

/** In what the two routines differ. */
export interface TurnKind {
  routineId: LinkedInRoutineId
  failedEvent: DiagnosticEvent
  currentStep: string
  yielded: string
  waiting: string
  chooseAccount: Pick<RoutineProblem, 'summary' | 'resolution'>
}

type Report = Partial<Parameters<RoutineHandlerRequest['onProgress']>[0]>

/** One turn of either routine: its time, its reads, and how it ends. */
export class LinkedInTurn {
  readonly request: RoutineHandlerRequest
  readonly window: LinkedInBatchWindow
  /** Conversations judged or posts read so far. */
  reviewed = 0
  #needs: TurnNeeds
  #kind: TurnKind
  #targetId: string
  #reads: ReadBudget | undefined
  #generation: number | undefined

  constructor(
    request: RoutineHandlerRequest,
    { kind, targetId, ...needs }: TurnNeeds & { kind: TurnKind; targetId: string },
    isCurrent: (turn: LinkedInTurn) => boolean,
  ) {
    this.request = request
    this.#needs = needs
    this.#kind = kind
    this.#targetId = targetId
    this.window = new LinkedInBatchWindow(request, () => {
      if (!isCurrent(this)) throw new ProductError('cancelled', 'LinkedIn work was replaced.')
      if (this.#generation !== undefined) needs.accounts.assertCurrent(this.#generation)
    })
  }

  /** Does the work, and answers also for what went wrong in it. */
  async perform(
    work: () => Promise<RoutineHandlerResult>,
    saveProblem: (problem: RoutineProblem) => Promise<void>,
  ): Promise<RoutineHandlerResult> {
    const { signal, execution } = this.window
    const { deadlineAt, now } = execution
    try {
      await this.window.reserve(0)
      this.#generation = (await this.#needs.accounts.view()).generation
      const { mostReads } = LinkedInBudgets
      this.#reads = this.#needs.openReads({ mostReads, deadlineAt, now, signal })
      return await work()
    } catch (error) {
      if (this.window.isStopped || error instanceof RoutineProviderRequired) throw error
      await this.window.assertOwner()
      if (error instanceof LinkedInContinuation || this.#hasReadAll(error)) return this.yield()
      const { routineId, failedEvent } = this.#kind
      const fields = { routineId, count: this.reviewed, outcome: 'failed' } as const
      diagnostics.capture(failedEvent, error, fields)
      const problem = this.problemOf(error)
      await saveProblem(problem)
      return this.fail(problem)
    } finally {
      this.window.retire()
      this.#reads?.close()
    }
  }

  /** For a step of the given length. */
  stage(budgetMs = LinkedInBudgets.acquisitionMs): LinkedInRequest {
    const { window, request } = this
    return {
      profile: request.runProfile,
      signal: window.signal,
      execution: window.execution,
      beforeRun: async (runId) => {
        if (this.#reads?.remainingReads === 0) throw new LinkedInContinuation()
        await this.#reads?.attach(runId)
        await window.reserve(budgetMs)
      },
    }
  }

  /** As many items at a time as recovery still allows. */
  batchSize(most: number) {
    return routineBatchSize(this.request.execution.recoveryStrategy, most)
  }

  /** Names the run, over all its turns. */
  get operation() {
    return this.request.execution.sourceOperation
  }

  report(message: string, report: Report = {}) {
    const { currentStep } = this.#kind
    const progress = { phase: 'collecting', completed: this.reviewed, total: 0 } as const
    this.request.onProgress({ ...progress, currentStep, message, ...report })
  }

  /** Answers the end of the turn when others already wait for the browser to work again. */
  async waitsForBrowser(accountId: string): Promise<RoutineHandlerResult | undefined> {
    const { dependencies } = this.request.execution
    const problem = await dependencies.beforeRead({ accountId, resource: 'browser-research' })
    await this.window.assertCurrent()
    if (!problem) return undefined
    const failedTargetIds = [this.#targetId]
    return this.result({
      ...{ outcome: 'partial', summary: this.#kind.waiting, failedTargetIds, problem },
    })
  }

  /** Answers the end of the turn when somebody else is signed in than the selected account. */
  async refuseOther(
    account: LinkedInAccount,
    saveProblem: (problem: RoutineProblem) => Promise<void>,
  ): Promise<RoutineHandlerResult | undefined> {
    const guard = () => this.window.assertCurrent()
    if (await this.#needs.accounts.observe(account, guard)) return undefined
    const { routineId, chooseAccount } = this.#kind
    const problem: RoutineProblem = {
      ...routineProblemForFailure(routineId, 'source-unavailable'),
      ...chooseAccount,
      connectorSection: routineId,
      automaticRetry: false,
      action: 'connector-settings',
    }
    await saveProblem(problem)
    const { summary } = chooseAccount
    return this.result({
      ...{ outcome: 'blocked', summary, failedTargetIds: [this.#targetId], problem },
    })
  }

  problemOf(error: unknown): RoutineProblem {
    const { routineId } = this.#kind
    if (error instanceof LinkedInAccessError) return linkedInAccessProblem(routineId, error)
    const { providerId } = this.request.runProfile
    return routineProblem(routineId, error, { retryable: true, providerId, stage: 'runtime' })
  }

  /**
   * The same for what failed with one conversation or post alone. As a fault of the browser, it would
   * keep both routines from LinkedIn until that one can be read.
   */
  itemProblemOf(error: unknown): RoutineProblem {
    const problem = this.problemOf(error)
    return error instanceof LinkedInAccessError
      ? { ...problem, code: 'incomplete-coverage' }
      : problem
  }

  complete(summary: string) {
    return this.result({
      ...{ outcome: 'completed', summary, completedTargetIds: [this.#targetId] },
      counts: { reviewed: this.reviewed },
    })
  }

  /** The rest belongs to the next turn. */
  yield() {
    const counts = { reviewed: this.reviewed }
    const batch = (this.request.continuation?.batch ?? 0) + 1
    const continuation = { targetIds: [this.#targetId], counts, batch }
    return this.result({ outcome: 'yielded', summary: this.#kind.yielded, counts, continuation })
  }

  fail(problem: RoutineProblem) {
    return this.result({
      ...{ outcome: 'failed', summary: problem.summary, problem },
      counts: { reviewed: this.reviewed },
      failedTargetIds: [this.#targetId],
    })
  }

  result(
    result: Pick<RoutineHandlerResult, 'outcome' | 'summary'> & Partial<RoutineHandlerResult>,
  ): RoutineHandlerResult {
    return {
      effectiveProfile: this.request.runProfile,
      fallbackReason: null,
      outputReferences: [this.#kind.routineId],
      counts: {},
      completedTargetIds: [],
      failedTargetIds: [],
      problem: null,
      ...result,
    }
  }

  /** The refusal of one read too many looks like one for want of permission. */
  #hasReadAll(error: unknown) {
    return (
      this.#reads?.remainingReads === 0 &&
      error instanceof LinkedInAccessError &&
      error.reason === 'read-blocked'
    )
  }
}
