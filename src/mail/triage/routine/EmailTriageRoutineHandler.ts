/*
 * Runs one turn of the mail check within a time limit: refreshMail does the work, and an
 * EmailCheck takes in its result and forms the answer. The turn yields when targets remain or too
 * little time is left to begin, finishes when no target remains, and fails when the work throws.
 * The caller's cancellation and RoutineProviderRequired are thrown on instead of becoming a failed
 * result.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../../routines/handlers/RoutineHandler.ts'
import { RoutineStageError } from '../../../runtime/RoutineStageError.ts'
import { hasTimeForStage, timeLeft } from '../../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { RoutineProviderRequired } from '../../../shared/node/runProviderFree.ts'
import { routineProblem } from '../../../shared/routines/routineProblem.ts'
import { timeLimit } from '../../../shared/timeLimit.ts'
import type { RefreshProgress } from '../refresh/RefreshRequest.ts'
import { type RefreshContext, refreshMail } from '../refresh/refreshMail.ts'
import { EmailCheck } from './EmailCheck.ts'

const routineId = 'email-triage'
const currentStep = 'Email triage'
const longestTurnMs = 600_000
/** How many threads the first look of a set-up takes up. */
const firstThreads = 100

/** Checks the mailboxes, one batch a turn. */
export class EmailTriageRoutineHandler implements RoutineHandler {
  #context: RefreshContext

  constructor(context: RefreshContext) {
    this.#context = context
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { signal, runProfile, setup, historyRange } = request
    const check = new EmailCheck(request)
    // The earlier of the two deadlines holds. With 25 minutes left in the request the turn gets
    // ten, with four left it gets four.
    const deadlineAt = Math.min(
      request.execution.deadlineAt,
      request.execution.now().getTime() + longestTurnMs,
    )
    const execution = { ...request.execution, deadlineAt }
    signal.throwIfAborted()
    if (!hasTimeForStage(execution, 'read')) return check.yield()
    // At least one millisecond, even if the budget has just run out. The timer stays apart from
    // the caller's signal so that the catch below can tell the two apart.
    const timer = timeLimit(Math.max(1, Math.min(longestTurnMs, timeLeft(execution))))
    try {
      const result = await refreshMail(this.#context, {
        runProfile,
        historyRange,
        execution,
        targetIds: check.targetIds,
        failedTargetIds: check.failedTargetIds,
        signal: AbortSignal.any([signal, timer]),
        ...(setup && { setupJourneyId: setup.journeyId }),
        ...(setup?.jobKind === 'email-recent' && { maximumThreads: firstThreads }),
        // Stored as soon as it is known, so the check still has it if refreshMail throws later.
        onConfiguration: (configuration) => {
          check.configuration = configuration
        },
        onAccount: (position, count) => reportAccount(request, position, count),
        onProgress: (progress) => report(request, progress),
      })
      const overview = await this.#context.store.overview()
      // The result goes in before targetIds is read, as that decides between another turn and the
      // end.
      check.add(result, overview, execution.now())
      if (check.targetIds.length > 0) return check.yield()
      this.#context.memories.forget()
      return check.finish(result, overview)
    } catch (error) {
      // The caller's signal is looked at first, so a cancelled turn is not reported as a timeout
      // even if the timer has fired too.
      if (signal.aborted || error instanceof RoutineProviderRequired) throw error
      diagnostics.capture('routine.failed', error, { routineId, outcome: 'failed' })
      // Once the timer has fired, whatever error came out is reported as a timeout.
      const cause = timer.aborted
        ? new RoutineStageError('timeout', 'Email review reached its dispatch deadline.')
        : error
      const { providerId } = runProfile
      const problem = routineProblem(routineId, cause, { retryable: true, providerId })
      // The state may be what has failed.
      const overview = await this.#context.store.overview().catch(() => ({ accounts: {} }))
      return check.fail(problem, overview)
    }
  }
}

function report({ onProgress }: RoutineHandlerRequest, { phase, message, work }: RefreshProgress) {
  const { completed, total } = work
  // An unknown total is shown as 0 at the top level, while work keeps its null.
  onProgress({ phase, completed, total: total ?? 0, currentStep, message, work })
}

/**
 * The position counts from zero: position 0 of 3 reads "account 1 of 3". The thread total is null
 * because threads are still being found.
 */
function reportAccount(
  { onProgress, occurrenceId }: RoutineHandlerRequest,
  position: number,
  count: number,
) {
  onProgress({
    phase: 'collecting',
    completed: 0,
    total: 0,
    currentStep,
    message: `Finding email · account ${position + 1} of ${count}`,
    work: {
      completed: 0,
      total: null,
      unit: 'threads',
      scopeRevision: `${occurrenceId}-accounts`,
    },
  })
}
