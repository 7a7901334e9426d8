import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticEvent } from '../shared/records/diagnosticEvents.ts'

/** For work that nobody waits for: a failure is recorded and does not end the application. */
export function inBackground(work: Promise<unknown>, event: DiagnosticEvent = 'app.failed') {
  work.catch((error) => diagnostics.capture(event, error))
}
