import type { ServiceProcess } from '../platform/Desktop.ts'
import { asMap } from '../shared/asMap.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticOrigin } from '../shared/records/diagnostics.ts'

const stoppedOnRequest = new WeakSet<ServiceProcess>()

/** Records how a background process starts and ends, and takes over what it records itself. */
export function monitorWorker(process: ServiceProcess, origin: DiagnosticOrigin) {
  diagnostics.emit('worker.started', { stage: 'startup' })
  process.on('message', (message) => {
    const { type, record } = asMap(message) ?? {}
    if (type === 'diagnostic') diagnostics.receive(record, origin)
  })
  process.on('exit', (exitCode) => {
    const isStopped = exitCode === 0 || stoppedOnRequest.has(process)
    diagnostics.emit(isStopped ? 'worker.stopped' : 'worker.failed', { exitCode })
  })
  // A process whose output nobody takes stands still when the pipe is full.
  process.stdout.resume()
  process.stderr.resume()
}

/** Ends a process so that its end is no failure. */
export function killWorker(process: ServiceProcess | undefined) {
  if (!process) return
  stoppedOnRequest.add(process)
  process.kill()
}
