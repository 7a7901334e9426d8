import type { DiagnosticLogger } from '../../shared/node/diagnostics/DiagnosticLogger.ts'
import type { DiagnosticEvent } from '../../shared/records/diagnosticEvents.ts'
import type { TraceChannelOperation } from '../channels/registerChannel.ts'

/** The calls that are always recorded, with their start. The first match counts. */
const familyEvents: [RegExp, DiagnosticEvent][] = [
  [/^backup\./, 'backup.operation'],
  [/^runtime\.setup\.(?!inspect$)/, 'runtime.authentication'],
  [/^runtime\.(?:health|chooseExecutable)$/, 'runtime.discovery'],
  [/^workspace\.(?:open|create)$/, 'workspace.open'],
  [/^connectors\./, 'connector.operation'],
  [/^library\.import\./, 'import.operation'],
]

/** Makes each call of the window an operation of its own, which all that it causes belongs to. */
export function createTraceChannelOperation(logger: DiagnosticLogger): TraceChannelOperation {
  return (channel, work, carrier) => {
    const family = familyEvents.find(([pattern]) => pattern.test(channel))?.[1]
    const trace = async () => {
      const startedAt = performance.now()
      const duration = () => ({ durationMs: performance.now() - startedAt })
      if (family) logger.emit(family, { outcome: 'started' })
      try {
        const result = await work()
        logger.emit(family ?? 'ipc.completed', { outcome: 'completed', ...duration() })
        return result
      } catch (failure) {
        logger.capture('ipc.failed', failure, duration())
        throw failure
      }
    }
    return logger.withOperation(channel, trace, carrier)
  }
}
