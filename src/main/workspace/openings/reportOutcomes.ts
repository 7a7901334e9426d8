import type { RoutineScheduler } from '../../../routines/scheduler/RoutineScheduler.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { buildRoutineOutcomeEvents } from '../../maker/buildRoutineOutcomeEvents.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Records for the maker how features fare that run by themselves, once a run. */
export function reportOutcomes(
  { application }: WorkspaceOpening,
  { notices }: RoutineScheduler,
  store: RoutineStore,
) {
  const reported = new Set<string>()
  const report = async (occurrenceId: string) => {
    const run = await store.occurrence(occurrenceId)
    for (const event of run ? buildRoutineOutcomeEvents(run) : []) {
      application.maker.recordUsageEvent(event)
    }
  }
  notices.on('progress', ({ phase, occurrenceId }) => {
    const hasEnded = phase === 'completed' || phase === 'failed'
    if (!hasEnded || reported.has(occurrenceId)) return
    reported.add(occurrenceId)
    // Nobody misses the figures of a store that can't be read.
    report(occurrenceId).catch(() => {})
  })
}
