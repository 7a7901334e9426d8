import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticEvent } from '../../shared/records/diagnosticEvents.ts'
import type { DiagnosticFields } from '../../shared/records/diagnosticFields.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'

/** Records what happens to a run outside its turns, where the log also has the events of its turns. */
export function tellOfRun(
  { occurrenceId, routineIds }: RoutineOccurrence,
  event: DiagnosticEvent,
  fields: DiagnosticFields,
) {
  diagnostics.withRun(occurrenceId, () =>
    diagnostics.emit(event, { routineId: routineIds[0], ...fields }),
  )
}
