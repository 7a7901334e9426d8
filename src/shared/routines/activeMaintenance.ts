import * as z from 'zod'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { RoutineDefinition } from '../records/routines.ts'
import { countSchema, utcDateTimeSchema } from '../records/scalars.ts'
import { waitingSince } from './dispatchTurns.ts'
import { isAskedFor } from './occurrenceAdmission.ts'

/** How long memory maintenance waits for an idle computer before it may run beside the user. */
export const staleIdleMaintenanceMs = 30 * 60_000

/** Whether memory maintenance has waited so long for an idle computer that it may run anyway. */
export function isStaleIdleMaintenance(
  occurrence: RoutineOccurrence,
  definitions: readonly RoutineDefinition[],
  now: Date,
) {
  const { setup, trigger, routineIds } = occurrence
  if (setup || trigger === 'setup' || isAskedFor(occurrence)) return false
  const isIdleMaintenance = ({ handlerKind, executionPolicy }: RoutineDefinition) =>
    handlerKind === 'memory-maintenance' && executionPolicy === 'idle'
  return (
    routineIds.every((routineId) =>
      definitions.some(
        (definition) => definition.id === routineId && isIdleMaintenance(definition),
      ),
    ) && now.getTime() - waitingSince(occurrence) >= staleIdleMaintenanceMs
  )
}

/** Asks the routine store to let waiting memory maintenance run beside the user. */
export const activeMaintenanceAdmissionSchema = z.strictObject({
  workspaceId: z.string().min(1),
  occurrenceId: z.string().min(1),
  generation: countSchema,
  /** The run's dispatches so far. */
  turn: countSchema,
  at: utcDateTimeSchema,
})
export type ActiveMaintenanceAdmission = z.infer<typeof activeMaintenanceAdmissionSchema>
