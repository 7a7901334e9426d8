import { DiagnosticEmitter } from '../shared/diagnostics/DiagnosticEmitter.ts'

const { request } = globalThis.pageMessaging

const log = new DiagnosticEmitter('renderer', (record) => {
  request('diagnostics.record', { records: [record] }).catch(() => {})
})

/** The id joins this call's record in the log with those that the main process makes of it. */
export function logRequest(operationId: string, durationMs: number) {
  log.withContext({ operationId }, () => log.emit('ipc.completed', { durationMs }))
}
