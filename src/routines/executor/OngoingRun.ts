import type { StageBudget, StageRetries } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import {
  type RoutineProgressEvent,
  routineProgressEventSchema,
} from '../../shared/records/routineOverview.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { RoutineDefinition } from '../../shared/records/routines.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { BuiltInRoutines } from '../../shared/routines/BuiltInRoutines.ts'
import { executionBudgetMs } from '../../shared/routines/executionBudget.ts'
import { withEarlierReceipts } from '../../shared/routines/stepReceipts.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { RoutineWorkRegistry } from '../../supervision/turn/RoutineWorkRegistry.ts'
import type { ProgressReport } from '../handlers/RoutineHandler.ts'
import type { RoutineTurn } from '../RoutineExecution.ts'
import { announcedProgress } from '../scheduler/announcedProgress.ts'

interface Needs {
  store: Pick<RoutineStore, 'recordOccurrence'>
  clock: Pick<SystemClock, 'now'>
  works: RoutineWorkRegistry
  policy: WorkspacePolicy
  announce(event: RoutineProgressEvent): void
}

/** Steps end so long before the turn is stopped, for what they have found must still be saved. */
const marginMs = 30_000

/** A run while one of its turns works on it: what its steps share, and what they leave in it. */
export class OngoingRun implements StageBudget {
  readonly turn: RoutineTurn
  readonly works: RoutineWorkRegistry
  readonly policy: WorkspacePolicy
  /** Those of its routines, in their order. */
  readonly definitions: RoutineDefinition[]
  readonly deadlineAt: number
  readonly retries: StageRetries
  /** What has to succeed before the work itself can begin, while that is tried. */
  preparing?: 'runtimePreparation' | 'sourcePreparation'
  #needs: Needs
  #run: RoutineOccurrence
  #writtenSteps = new Set<string>()
  #unsaved: RoutineProgressEvent | undefined
  #saving: Promise<void> | undefined

  constructor(turn: RoutineTurn, run: RoutineOccurrence, needs: Needs) {
    const { works, policy, clock } = needs
    this.turn = turn
    this.works = works
    this.policy = policy
    this.definitions = run.routineIds.flatMap(
      (routineId) => BuiltInRoutines.find(({ id }) => id === routineId) ?? [],
    )
    const startedAt = Date.parse(run.dispatch?.startedAt ?? clock.now().toISOString())
    this.deadlineAt = startedAt + executionBudgetMs(run, BuiltInRoutines) - marginMs
    this.retries = works.retryBudget(run)
    this.#needs = needs
    this.#run = run
  }

  /** Whether it only looks after the memory, for which no routine has a handler. */
  get isMaintenance() {
    return this.definitions.every(({ handlerKind }) => handlerKind === 'memory-maintenance')
  }

  /** Whoever works at the computer should hardly notice the turn: it does one small thing. */
  get isBesideUser() {
    return this.#run.dispatch?.maintenance === 'active'
  }

  /** Whether to leave the rest to a later turn. To be asked between two pieces of work. */
  async yieldRequested() {
    return this.isBesideUser || this.turn.yieldRequested()
  }

  /** The one step that a retry does again; what has failed as a whole is done again as a whole. */
  get retriedStep() {
    const { retry } = this.#run
    return retry?.stepId === 'run' ? undefined : retry?.stepId
  }

  /** With all that the turn has added so far. */
  get run() {
    return this.#run
  }

  /** The AI that the user has chosen for it. */
  get profile() {
    return this.#run.requestedProfile ?? defaultRunProfile('anthropic')
  }

  /** What the steps of this turn have done, not those of earlier ones. */
  get receipts() {
    return this.#run.stepReceipts.filter(({ stepId }) => this.#writtenSteps.has(stepId))
  }

  /** Until when a step may work that has a time limit of its own. */
  deadlineOf(...definitions: RoutineDefinition[]) {
    const minutes = definitions.map(({ budgets }) => budgets.maximumDurationMinutes)
    return Math.min(this.deadlineAt, this.now().getTime() + Math.min(...minutes) * 60_000)
  }

  now() {
    return this.#needs.clock.now()
  }

  /** Saved with the next step or report. */
  change(fields: Partial<RoutineOccurrence>) {
    this.#run = { ...this.#run, ...fields }
  }

  add(receipt: StepReceipt) {
    this.#writtenSteps.add(receipt.stepId)
    this.change({ stepReceipts: withEarlierReceipts(this.#run.stepReceipts, [receipt]) })
  }

  /** After each step that has changed something: whatever stops the turn then, it stays proved. */
  async save() {
    this.assertCurrent()
    await this.#needs.store.recordOccurrence(this.#run)
  }

  /** Whoever has ended the turn decides what becomes of the run. */
  assertCurrent() {
    this.turn.signal.throwIfAborted()
    if (this.turn.isCurrent()) return
    throw new ProductError('cancelled', 'This routine dispatch has ended.')
  }

  /** Tells in which state the turn has left the run. */
  announceEnd() {
    this.#needs.announce(announcedProgress(this.#run))
  }

  /** Only the newest report waits while one is being saved. */
  report(report: ProgressReport) {
    const { occurrenceId, routineIds, progress: earlier } = this.#run
    const event = routineProgressEventSchema.parse({
      ...report,
      occurrenceId,
      routineIds,
      currentStep: cutText(report.currentStep, 160),
      message: cutText(report.message, 500),
    })
    if (!this.turn.isCurrent()) return
    if (!event.work && !earlier) {
      this.#needs.announce(event)
      return
    }
    const { phase, currentStep, message, work } = event
    const { completed, total } = work ? event : (earlier ?? event)
    const checkpointAt = this.now().toISOString()
    this.change({
      progress: {
        ...earlier,
        phase,
        completed,
        total,
        currentStep,
        message,
        checkpointAt,
        ...(work && { work }),
      },
    })
    this.#unsaved = event
    this.#saving ??= this.#saveReports()
  }

  /** Before the run is saved in a new state, which also holds the last report. */
  async settleReports() {
    this.#unsaved = undefined
    await this.#saving
  }

  async #saveReports() {
    while (this.#unsaved) {
      const event = this.#unsaved
      this.#unsaved = undefined
      try {
        await this.save()
        if (this.turn.isCurrent()) this.#needs.announce(event)
      } catch (failure) {
        if (this.turn.isCurrent()) diagnostics.capture('routine.failed', failure)
      }
    }
    this.#saving = undefined
  }
}
