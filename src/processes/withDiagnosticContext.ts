import { asMap } from '../shared/asMap.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'

/** Joins what a background process does with a message to the operation that it was sent in. */
export function withDiagnosticContext<Message extends object>(message: Message) {
  const { runId } = asMap(asMap(message)?.request) ?? (message as { runId?: unknown })
  const runHash = typeof runId === 'string' ? diagnostics.hash(runId) : undefined
  return {
    ...message,
    diagnosticContext: { ...diagnostics.context(), ...(runHash && { runHash }) },
  }
}
