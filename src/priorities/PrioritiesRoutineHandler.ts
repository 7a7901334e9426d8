/*
 * Runs one refresh of the priorities for the routines and puts its ending in their terms:
 * completed, yielded when more turns are needed, or failed. An abort and a
 * `RoutineProviderRequired` are no results and are thrown on to the caller. The run configuration
 * that the refresh reports on its way is remembered, because each kind of result carries it.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../routines/handlers/RoutineHandler.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { RoutineProviderRequired } from '../shared/node/runProviderFree.ts'
import type { RunConfiguration } from '../shared/records/runProfiles.ts'
import {
  PrioritiesSourceError,
  type WorkingPicture,
  WorkingPictureContinuation,
} from '../shared/records/workingPicture.ts'
import { routineProblem } from '../shared/routines/routineProblem.ts'
import type { PrioritiesRefresh } from './preparation/PrioritiesRefresh.ts'
import { preserved } from './prioritiesCheck.ts'

const routineId = 'working-picture'

/** Has the priorities prepared, one refresh a turn. */
export class PrioritiesRoutineHandler implements RoutineHandler {
  #refresh: Pick<PrioritiesRefresh, 'refresh'>

  constructor(refresh: Pick<PrioritiesRefresh, 'refresh'>) {
    this.#refresh = refresh
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { signal, runProfile, execution, onProgress, continuation } = request
    const currentStep = 'Priorities'
    onProgress({
      phase: 'generating',
      completed: 0,
      total: 0,
      currentStep,
      message: 'Identifying your priorities and next actions…',
    })
    // Filled by the callback during the refresh. If that ends before reporting a configuration,
    // both profile fields are null.
    let used: RunConfiguration | undefined
    // A function, because the values are wanted when a result is built; here `used` is still
    // undefined.
    const profiles = () => ({
      effectiveProfile: used?.effective ?? null,
      fallbackReason: used?.fallbackReason ?? null,
    })
    try {
      const { picture, own } = await this.#refresh.refresh(signal, {
        runProfile,
        execution,
        onConfiguration(configuration) {
          used = configuration
        },
      })
      // No priorities at all still counts as completed; only the wording differs.
      const { length: count } = picture.priorities
      onProgress({
        phase: 'persisting',
        completed: 1,
        total: 1,
        currentStep,
        message: count ? 'Your priorities are ready' : 'Sources reviewed; no specific finding yet',
      })
      return {
        outcome: 'completed',
        summary: count
          ? `${count} priorities prepared`
          : 'No specific finding is ready from the reviewed material.',
        counts: { priorities: count },
        failedTargetIds: [],
        completedTargetIds: [routineId],
        problem: null,
        ...profiles(),
        outputReferences: referencesOf(picture),
        outputRevisions: { [preserved]: own },
      }
    } catch (failure) {
      // This has to come first: after an abort any failure gives way to the abort's reason, so a
      // cancelled run is neither captured nor answered as failed.
      signal.throwIfAborted()
      if (failure instanceof RoutineProviderRequired) throw failure
      // Not a fault but a pause: the error carries the picture reached so far, and the work goes
      // on in another turn.
      if (failure instanceof WorkingPictureContinuation) {
        const { picture } = failure
        const counts = { priorities: picture.priorities.length }
        // Counts the turns that have yielded: without a continuation this is 1, after batch 2 it
        // is 3.
        const batch = (continuation?.batch ?? 0) + 1
        // The one target is still open, so it is listed in the continuation and not among the
        // completed ones.
        return {
          outcome: 'yielded',
          summary: 'Priorities progress saved.',
          counts,
          problem: null,
          failedTargetIds: [],
          completedTargetIds: [],
          continuation: { targetIds: [routineId], completedTargetIds: [], counts, batch },
          ...profiles(),
          outputReferences: referencesOf(picture),
        }
      }
      // Only what is neither abort, provider request nor pause gets this far. The summary stays
      // general, while the failure itself goes to the diagnostics.
      diagnostics.capture('routine.failed', failure, { routineId, outcome: 'failed' })
      const { providerId } = runProfile
      // A source error brings its own problem along; any other failure is described as one that
      // can be tried again, with the provider's id.
      return {
        outcome: 'failed',
        summary: 'Your priorities could not be prepared. Try again.',
        counts: {},
        failedTargetIds: [routineId],
        completedTargetIds: [],
        ...profiles(),
        outputReferences: [],
        problem:
          failure instanceof PrioritiesSourceError
            ? failure.problem
            : routineProblem(routineId, failure, { retryable: true, providerId }),
      }
    }
  }
}

/** By which `prioritiesCheck` finds the result again. */
function referencesOf({ noteId, revision, localDate }: WorkingPicture) {
  // Id and revision point to one state of the note, and the date to the day it was prepared for.
  return [noteId, revision, localDate]
}
