/*
 * Pure helpers that choose, name and count what the activity page shows.
 */
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import type { RunEvent } from '../../../shared/records/runs.ts'

/** Routine work that went well needs nobody to look at it. */
export const needsLook = ({ attention, state }: RoutineOccurrence) =>
  attention !== 'none' || state !== 'completed'

/**
 * Makes readable titles from ids: 'memory-tidy-daily' becomes 'tidy daily', and several are joined
 * with a plus sign.
 */
export const routineRunTitle = (routineIds: string[]) =>
  routineIds.map((id) => id.replace('memory-', '').replaceAll('-', ' ')).join(' + ')

/**
 * Events of one run share its runId, so five events from two runs count as 2 runs.
 */
export function countRunEvents(events: RunEvent[]) {
  const count = (isCounted: (event: RunEvent) => boolean) => events.filter(isCounted).length
  return {
    runs: new Set(events.map(({ runId }) => runId)).size,
    actions: count(({ type }) => type === 'action' || type === 'receipt'),
    blocked: count((event) => event.type === 'policy' && event.decision === 'blocked'),
  }
}
