import type { RoutineId } from '../records/routines.ts'
import type { SourceAccess } from '../records/sources.ts'

/** The source that a routine does nothing but read. */
export function sourceResourceOfRoutine(
  routineId: RoutineId | undefined,
): SourceAccess['resource'] | null {
  if (routineId === 'email-triage') return 'mail'
  return routineId === 'calendar-refresh' ? 'calendar' : null
}
