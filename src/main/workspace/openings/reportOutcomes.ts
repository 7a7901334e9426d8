import type { RoutineScheduler } from '../../../routines/scheduler/RoutineScheduler.ts'
import type { RoutineStore } from '../../../shared/node/routineStore/RoutineStoreOperations.ts'
import { buildRoutineOutcomeEvents } from '../../maker/buildRoutineOutcomeEvents.ts'
import type { MakerService } from '../../maker/MakerService.ts'

/** Records for the maker how features fare that run by themselves, once a run. */
export function reportOutcomes(
  maker: Pick<MakerService, 'recordUsageEvent'>,
  { notices }: Pick<RoutineScheduler, 'notices'>,
  store: Pick<RoutineStore, 'occurrence'>,
) {
  const reported = new Set<string>()
  const report = async (occurrenceId: string) => {
    const run = await store.occurrence(occurrenceId)
    for (const event of run ? buildRoutineOutcomeEvents(run) : []) {
      maker.recordUsageEvent(event)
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
