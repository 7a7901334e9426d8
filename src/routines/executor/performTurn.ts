/*
 * Takes one turn from admission to its saved end. The run is admitted first, then the policy is
 * read, a pause is checked, the AI account is fixed, and the work goes to memory maintenance or to
 * a handler. Each step can end the turn early by returning a TurnEnd; a thrown failure is turned
 * into one where possible. All steps share the OngoingRun, which collects changes and receipts
 * until endTurn saves them.
 */
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../shared/records/routineOverview.ts'
import { changesMemory, isLocalOnlyContinuation } from '../../shared/records/routines.ts'
import { isAutomaticOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { substituteReceipt } from '../../shared/routines/stepReceipts.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { AccountBinder } from '../../supervision/turn/prepareRuntime.ts'
import type { RoutineWorkRegistry } from '../../supervision/turn/RoutineWorkRegistry.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { type MaintenanceNeeds, maintainMemory } from '../memory/maintainMemory.ts'
import type { RoutineTurn } from '../RoutineExecution.ts'
import { endTurn } from './endTurn.ts'
import { OngoingRun } from './OngoingRun.ts'
import { type HandlerNeeds, runHandler } from './runHandler.ts'
import { settleFailure } from './settleFailure.ts'
import type { TurnEnd } from './TurnEnd.ts'

export interface ExecutorNeeds extends HandlerNeeds, MaintenanceNeeds {
  clock: Pick<SystemClock, 'now'>
  store: RoutineStore
  works: RoutineWorkRegistry
  memory: Pick<
    MemoryRepository,
    'withMutationJournal' | 'purgeExpiredTrash' | 'verifyTrashRetention'
  >
  policy(): Promise<WorkspacePolicy>
  /** Finds out which AI account is signed in. */
  runtime: AccountBinder
}

/** Does one turn of a run, from its admission to the state in which it leaves the run. */
export async function performTurn(
  turn: RoutineTurn,
  needs: ExecutorNeeds,
  announce: (event: RoutineProgressEvent) => void,
): Promise<RoutineOccurrence> {
  const { store, clock, works, policy } = needs
  // A run that has yielded before keeps its first start time; only a run without one gets the
  // present time.
  const running: RoutineOccurrence = {
    ...turn.occurrence,
    state: 'running',
    startedAt: turn.occurrence.startedAt ?? clock.now().toISOString(),
    message: 'Routine started.',
  }
  // Stands outside the catch below: if admission throws, there is no ongoing run yet and no end is
  // saved here.
  await works.admit(running, turn.admittedProfile)
  const ongoing = new OngoingRun(turn, running, {
    store,
    clock,
    works,
    announce,
    policy: await policy(),
  })
  // Covers the work only. When settleFailure throws the failure on, as for a cancellation, endTurn
  // is not reached and the caller gets the rejection.
  const end = await doWork(ongoing, needs).catch((failure) => settleFailure(ongoing, failure))
  return endTurn(ongoing, end)
}

async function doWork(ongoing: OngoingRun, needs: ExecutorNeeds): Promise<TurnEnd> {
  // The pause is checked first, so a paused run does not bind an account.
  const early = holdForPause(ongoing) ?? (await prepareRuntime(ongoing, needs))
  if (early) return early
  const { run, isMaintenance, works } = ongoing
  const work = () => (isMaintenance ? maintainMemory(ongoing, needs) : runHandler(ongoing, needs))
  // The mutation journal is used only when every routine of the run changes memory; otherwise the
  // work runs directly.
  if (!run.routineIds.every(changesMemory)) return work()
  const journal = works.journal(
    run,
    run.routineIds[0],
    isMaintenance ? 'maintenance-checkpoint' : run.routineIds[0],
  )
  return needs.memory.withMutationJournal(journal, work)
}

/** The pause may have come since the run was taken from the queue. */
function holdForPause(ongoing: OngoingRun): TurnEnd | undefined {
  const { policy, isMaintenance, run, turn } = ongoing
  // The global pause holds every run, the maintenance pause only maintenance runs.
  if (!policy.globalPaused && !(policy.memoryMaintenance.paused && isMaintenance)) return undefined
  // An automatic run can simply wait. It gets back the start time it had before this turn, so a
  // run that never really began does not look started.
  if (isAutomaticOccurrence(run)) {
    return { state: 'queued', message: 'Paused.', startedAt: turn.occurrence.startedAt }
  }
  // A run that is not automatic ends as blocked, with a receipt that explains why.
  const now = ongoing.now().toISOString()
  ongoing.add(
    substituteReceipt({
      stepId: 'run',
      title: 'Routine paused',
      outcome: 'blocked',
      summary: 'A standing authority pause prevented this run.',
      startedAt: now,
      completedAt: now,
      issueCode: 'policy-blocked',
      problem: routineProblemForFailure(run.routineIds[0]!, 'policy-blocked'),
    }),
  )
  return {
    state: 'blocked',
    attention: 'partial',
    message: policy.globalPaused
      ? 'Routine blocked by the global pause.'
      : 'Routine blocked because memory maintenance is paused.',
  }
}

/** The daily tidy asks no AI where the user lets it only repair what is certain. */
function isDoneByRules({ run, policy }: OngoingRun) {
  // Both must hold: any mode but autonomous, and no routine other than the daily tidy.
  return (
    policy.memoryMaintenance.mode !== 'autonomous' &&
    run.routineIds.every((id) => id === 'memory-tidy-daily')
  )
}

/** Keeps the run to one AI account. Ends the turn when there is too little time left for that. */
async function prepareRuntime(
  ongoing: OngoingRun,
  { works, runtime, store }: ExecutorNeeds,
): Promise<TurnEnd | undefined> {
  const { run: occurrence, deadlineAt, turn } = ongoing
  // Neither kind of run calls the AI, so no account is needed and a missing one must not stop
  // them.
  if (isLocalOnlyContinuation(occurrence) || isDoneByRules(ongoing)) return undefined
  // Stays set if the preparation throws, so that the failure receipt can count where it happened
  // and allow a retry. It is cleared only after success.
  ongoing.preparing = 'runtimePreparation'
  try {
    const { signal } = turn
    const prepared = await works.prepareRuntime({ occurrence, deadlineAt, signal }, runtime)
    // Takes over just the account fields; the rest of the run stays as this turn has it.
    ongoing.change(accountOf(prepared))
    if (prepared.state === 'queued') return { state: 'queued', message: prepared.message }
  } catch (failure) {
    // Once the store has the account, it refuses the run without it.
    const stored = await store.occurrence(occurrence.occurrenceId).catch(() => null)
    if (stored) ongoing.change(accountOf(stored))
    throw failure
  }
  ongoing.preparing = undefined
  return undefined
}

function accountOf({ requestedProfile, runtimeBinding }: RoutineOccurrence) {
  // An absent binding is left out rather than passed as undefined, which would overwrite one the
  // run already has.
  return { requestedProfile, ...(runtimeBinding && { runtimeBinding }) }
}
