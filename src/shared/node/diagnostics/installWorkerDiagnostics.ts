import { AsyncLocalStorage } from 'node:async_hooks'
import { DiagnosticEmitter } from '../../diagnostics/DiagnosticEmitter.ts'
import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import {
  type DiagnosticContext,
  type DiagnosticOrigin,
  diagnosticContextSchema,
} from '../../records/diagnostics.ts'

const requestContext = new AsyncLocalStorage<DiagnosticContext>()
let observer: ((failure: unknown) => void) | undefined

/**
 * Called once, at the start of a background process: from then on its events go to the main
 * process as `{ type: 'diagnostic', record }` messages.
 */
export function installWorkerDiagnostics(
  origin: DiagnosticOrigin,
  parent: { post(message: unknown): void },
) {
  const emitter = new DiagnosticEmitter(
    origin,
    (record) => parent.post({ type: 'diagnostic', record }),
    () => requestContext.getStore() ?? {},
  )
  diagnostics.install(emitter)

  // Only watches: the process still ends as it would have.
  if (observer) process.off('uncaughtExceptionMonitor', observer)
  observer = (failure) => emitter.capture('worker.failed', failure)
  process.on('uncaughtExceptionMonitor', observer)

  emitter.emit('worker.ready')
}

/** Joins all that the handling of a message does to the operation that the sender was in. */
export function runInDiagnosticContext<T>(message: unknown, work: () => T): T {
  const { diagnosticContext }: { diagnosticContext?: unknown } = Object(message)
  return requestContext.run(diagnosticContextSchema.safeParse(diagnosticContext).data ?? {}, work)
}
