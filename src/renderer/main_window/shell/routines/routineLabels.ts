/*
 * Gives routines, their runs and the time they took the words that screens show.
 */
import type {
  RoutineDefinition,
  RoutineId,
  RoutineState,
} from '../../../../shared/records/routines.ts'
import { routineTitle } from '../../../../shared/routines/BuiltInRoutines.ts'
import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'

/** The name of a run. */
export const routineTitles = (routineIds: readonly RoutineId[]) =>
  routineIds.map(routineTitle).join(' + ')

/**
 * The record is complete, so a new handler kind doesn't compile until it has a category. Several
 * kinds may share one.
 */
const categories: Record<RoutineDefinition['handlerKind'], string> = {
  'linkedin-messages': 'LinkedIn',
  'linkedin-content-pulse': 'LinkedIn',
  'memory-maintenance': 'Memory',
  'task-capture': 'Tasks',
  'daily-briefing': 'Briefing',
  'email-triage': 'Email',
  'calendar-refresh': 'Calendar',
  'working-picture': 'Priorities',
}

export const routineCategory = ({ handlerKind }: Pick<RoutineDefinition, 'handlerKind'>) =>
  categories[handlerKind]

/** What became of a run, also after its end. */
export type RunOutcome = RoutineState | 'recovered' | 'superseded' | 'expired' | 'retired'

/**
 * Only outcomes that need other words than their own name stand here; 'superseded', for one, goes
 * through `titleCaseSlug`.
 */
const outcomes: Partial<Record<RunOutcome, string>> = {
  partial: 'Completed with issues',
  recovered: 'Recovered later',
  expired: 'Date passed',
  retired: 'No longer retried',
}

export const outcomeLabel = (outcome: RunOutcome) => outcomes[outcome] ?? titleCaseSlug(outcome)

/** How long a run or a step took: "45s", "2m 5s". */
export function formatRunDuration(start: string, end: string) {
  // Rounding comes before the split into minutes: 59.6 seconds become 60 and read "1m 0s", never
  // "60s". An end before the start gives "0s".
  const seconds = Math.max(0, Math.round((Date.parse(end) - Date.parse(start)) / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}
