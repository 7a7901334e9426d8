import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { sourceResourceOfRoutine } from '../../shared/routines/sourceResourceOfRoutine.ts'
import type { Turn } from './Turn.ts'

/** Whether a run can begin now: one runs at a time, but the setup may read mail and calendar at once. */
export function mayRunBeside(run: RoutineOccurrence, turns: ReadonlyMap<string, Turn>) {
  if (turns.size === 0) return true
  const [running, ...others] = [...turns.values()].map((turn) => turn.occurrence)
  return (
    others.length === 0 &&
    isSetupCollection(run) &&
    isSetupCollection(running!) &&
    run.routineIds[0] !== running!.routineIds[0] &&
    run.setup?.journeyId === running!.setup?.journeyId
  )
}

/** Whether a run reads the mail or the calendar for the first time. */
export function isSetupCollection({ routineIds, setup }: RoutineOccurrence) {
  const resource = routineIds.length === 1 && sourceResourceOfRoutine(routineIds[0])
  if (!setup || !resource) return false
  return setup.jobKind.startsWith(resource === 'mail' ? 'email-' : 'calendar-')
}
