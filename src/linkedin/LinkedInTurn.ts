import type {
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../routines/handlers/RoutineHandler.ts'
import { routineBatchSize } from '../runtime/stages/routineBatchSize.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { RoutineProviderRequired } from '../shared/node/runProviderFree.ts'
import type { DiagnosticEvent } from '../shared/records/diagnosticEvents.ts'
import type { LinkedInAccount, SourceCompletionStamp } from '../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../shared/records/routineProgress.ts'
import { routineProblem, routineProblemForFailure } from '../shared/routines/routineProblem.ts'
import type { LinkedInReader } from './browser/LinkedInReader.ts'
import type { LinkedInRequest } from './browser/runLinkedInBrowserStage.ts'
import { runProfileRevision } from './evidenceRevisions.ts'
import {
  type Failing,
  hasFailedIn,
  type Item,
  isItemFailure,
  isLeftOut,
  noteFailure,
} from './itemFailures.ts'
import { LinkedInAccessError, linkedInAccessProblem } from './LinkedInAccessError.ts'
import type { LinkedInAccountSelection } from './LinkedInAccountSelection.ts'
import { LinkedInBatchWindow, LinkedInContinuation } from './LinkedInBatchWindow.ts'
import { LinkedInBudgets } from './LinkedInBudgets.ts'
import type { LinkedInRoutineId } from './LinkedInRoutineId.ts'
import type { TurnWork } from './LinkedInTurns.ts'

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

type Note = (review: Failing) => void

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
  #hasDoneOne = false

  constructor(
    request: RoutineHandlerRequest,
    { kind, targetId, ...needs }: TurnNeeds & { kind: TurnKind; targetId: string },
    isLatest: () => boolean,
  ) {
    this.request = request
    this.#needs = needs
    this.#kind = kind
    this.#targetId = targetId
    this.window = new LinkedInBatchWindow(request, () => {
      if (!isLatest()) throw new ProductError('cancelled', 'LinkedIn work was replaced.')
      if (this.#generation !== undefined) needs.accounts.assertCurrent(this.#generation)
    })
  }

  /** Does the work, and answers also for what went wrong in it. */
  async perform(work: TurnWork): Promise<RoutineHandlerResult> {
    const { signal, execution } = this.window
    const { deadlineAt, now } = execution
    try {
      await this.window.reserve(0)
      this.#generation = (await this.#needs.accounts.view()).generation
      const { mostReads } = LinkedInBudgets
      this.#reads = this.#needs.openReads({ mostReads, deadlineAt, now, signal })
      return await work.run()
    } catch (error) {
      if (this.window.isStopped || error instanceof RoutineProviderRequired) throw error
      await this.window.assertOwner()
      if (error instanceof LinkedInContinuation || this.#hasReadAll(error)) return this.yield()
      const { routineId, failedEvent } = this.#kind
      const fields = { routineId, count: this.reviewed, outcome: 'failed' } as const
      diagnostics.capture(failedEvent, error, fields)
      const problem = this.#problemOf(error)
      await work.saveProblem(problem)
      return this.fail(problem)
    } finally {
      this.window.retire()
      this.#reads?.close()
    }
  }

  /** Who is signed in to the browser. */
  identify(reader: LinkedInReader) {
    return this.step((request) => reader.identify(request))
  }

  /** Begins something only when there is still time for all of it. */
  async step<Result>(
    work: (request: LinkedInRequest) => Promise<Result>,
    budgetMs = LinkedInBudgets.acquisitionMs,
  ) {
    const { window, request } = this
    await window.reserve(budgetMs)
    return work({
      profile: request.runProfile,
      signal: window.signal,
      execution: window.execution,
      beforeRun: async (runId) => {
        if (this.#reads?.remainingReads === 0) throw new LinkedInContinuation()
        await this.#reads?.attach(runId)
        await window.reserve(budgetMs)
      },
    })
  }

  /** Works on one conversation or post. When that fails, `save` gets what to note of it. */
  async attempt(item: Item, work: () => Promise<void>, save: (note: Note) => Promise<void>) {
    try {
      await work()
      this.#hasDoneOne = true
    } catch (error) {
      await save(await this.noteOf(error, item))
    }
  }

  /**
   * What to note of an item that could not be read or judged, so that it keeps none of the others
   * waiting. Raises what is wrong with more than this item.
   */
  async noteOf(error: unknown, item: Item): Promise<Note> {
    if (this.#hasReadAll(error) || !isItemFailure(error)) throw error
    await this.window.assertCurrent()
    const failure = { ...item, operation: this.operation, problem: this.#itemProblemOf(error) }
    const othersWentWell = this.#hasDoneOne
    return (review) => noteFailure(review, failure, { othersWentWell })
  }

  /** Notes what a search has found in a form that nobody can use. */
  noteUnusable(review: Failing, found: string[]) {
    const error = new ProductError('validation-failed', 'LinkedIn showed an unknown kind of entry.')
    const problem = this.#problemOf(error)
    for (const item of found) {
      const failure = { item, revision: '', operation: this.operation, problem }
      const isNoted = isLeftOut(review, failure) || hasFailedIn(review, failure, this.operation)
      if (!isNoted) noteFailure(review, failure, { othersWentWell: true })
    }
  }

  /** Follows each search that has found nothing new: a model may always say that there is more. */
  assertNotLost() {
    const { continuation } = this.request
    if ((continuation?.batch ?? 0) < LinkedInBudgets.mostIdleTurns) return
    throw new ProductError('validation-failed', 'LinkedIn has shown nothing new for many turns.')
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
    return this.result({
      outcome: 'partial',
      summary: this.#kind.waiting,
      failedTargetIds: [this.#targetId],
      problem,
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
    return this.result({
      outcome: 'blocked',
      summary: chooseAccount.summary,
      failedTargetIds: [this.#targetId],
      problem,
    })
  }

  /** By this a run proves later that it has finished an account. */
  completion(evidenceRevision: string): SourceCompletionStamp {
    return {
      operationId: this.operation,
      profileRevision: runProfileRevision(this.request.runProfile),
      completedAt: this.now(),
      evidenceRevision,
    }
  }

  now() {
    return this.window.execution.now().toISOString()
  }

  complete(summary: string) {
    return this.result({
      outcome: 'completed',
      summary,
      completedTargetIds: [this.#targetId],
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
      outcome: 'failed',
      summary: problem.summary,
      problem,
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

  #problemOf(error: unknown): RoutineProblem {
    const { routineId } = this.#kind
    if (error instanceof LinkedInAccessError) return linkedInAccessProblem(routineId, error)
    const { providerId } = this.request.runProfile
    return routineProblem(routineId, error, { retryable: true, providerId, stage: 'runtime' })
  }

  /**
   * The same for what failed with one conversation or post alone. As a fault of the browser, it would
   * keep both routines from LinkedIn until that one can be read.
   */
  #itemProblemOf(error: unknown): RoutineProblem {
    if (!(error instanceof LinkedInAccessError)) return this.#problemOf(error)
    const unread = new LinkedInAccessError('read-failed')
    return { ...this.#problemOf(unread), code: 'incomplete-coverage' }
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
