import { asMap } from '../../shared/asMap.ts'
import {
  installWorkerDiagnostics,
  runInDiagnosticContext,
} from '../../shared/node/diagnostics/installWorkerDiagnostics.ts'
import type { DiagnosticOrigin } from '../../shared/records/diagnostics.ts'
import type { ServicePort } from '../Desktop.ts'
import { openParentChannel } from './ParentChannel.ts'

interface Needs {
  /** The first message on the port tells the main process that this one is ready. */
  connected(port: ServicePort): void
  receive(message: unknown): void
}

/** Called once, by the entry of a background process: takes the private port, and what comes over it. */
export function connectMainProcess(origin: DiagnosticOrigin, { connected, receive }: Needs) {
  // It was for this process alone, and not for the programs that it starts.
  delete process.env.MALLOC_TRIM_THRESHOLD_
  const parent = openParentChannel()
  installWorkerDiagnostics(origin, parent)
  parent.on('message', (message, ports) => {
    const [port, ...others] = ports
    if (asMap(message)?.type !== 'connect' || !port || others.length > 0) return
    port.on('message', (received) => runInDiagnosticContext(received, () => receive(received)))
    port.start()
    connected(port)
  })
}
