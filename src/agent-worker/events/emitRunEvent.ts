/*
 * Notes in the diagnostics how a run starts, completes, is cancelled or fails, then posts the
 * event to the main process. Events of other types are posted without a record.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { sourceFailureDiagnostics } from '../../shared/diagnostics/sourceFailureDiagnostics.ts'
import { mapRuntimeFailureCode } from '../../shared/node/errors/mapRuntimeFailureCode.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { MainProcess } from '../MainProcess.ts'

/** Sends an event on its way and records how runs start and end. */
export function emitRunEvent(main: Pick<MainProcess, 'postToMain'>, event: RunEvent) {
  recordRunState(event)
  main.postToMain({ type: 'run-event', event })
}

function recordRunState(event: RunEvent) {
  if (event.type === 'run-profile') diagnostics.emit('runtime.run', { outcome: 'started' })
  if (event.type === 'completed') diagnostics.emit('runtime.run', { outcome: 'completed' })
  if (event.type !== 'failed') return

  const { code, message } = event
  // A cancellation is emitted as a plain event, since the user wanted it. Other failures are
  // captured with an `Error` built here, because the event carries only a code and a text.
  if (code === 'cancelled') diagnostics.emit('runtime.cancelled', { outcome: 'cancelled' })
  else {
    diagnostics.capture('runtime.failed', new Error(message), {
      outcome: 'failed',
      ...sourceFailureDiagnostics(mapRuntimeFailureCode(code, message)),
    })
  }
}
