import type { DiagnosticEmitter } from '../../../../shared/diagnostics/DiagnosticEmitter.ts'
import { invoke } from './requests.ts'

/** In milliseconds. The start does without the log, which brings the records of all it accepts. */
const startTime = 1000
let emitter: Promise<DiagnosticEmitter> | undefined

/** Records technical events of the window in the application's log. Never fails. */
export const rendererDiagnostics = {
  emit: (...event: Parameters<DiagnosticEmitter['emit']>) => withLog((log) => log.emit(...event)),
  capture: (...failure: Parameters<DiagnosticEmitter['capture']>) =>
    withLog((log) => log.capture(...failure)),
}

/** Records what nobody caught, from now until the window closes. */
export function installRendererErrorCapture() {
  window.addEventListener('error', ({ error }) =>
    rendererDiagnostics.capture('renderer.failed', error),
  )
  window.addEventListener('unhandledrejection', ({ reason }) =>
    rendererDiagnostics.capture('renderer.failed', reason),
  )
  rendererDiagnostics.emit('renderer.ready')
}

function withLog(write: (log: DiagnosticEmitter) => void) {
  emitter ??= loadEmitter()
  // A failure here would come back as one that nobody caught, and go round for ever.
  emitter.then(write).catch(() => {})
}

async function loadEmitter() {
  await new Promise((resolve) => setTimeout(resolve, startTime))
  const { DiagnosticEmitter } = await import('../../../../shared/diagnostics/DiagnosticEmitter.ts')
  return new DiagnosticEmitter('renderer', (record) => {
    invoke('diagnostics.record', { records: [record] }).catch(() => {})
  })
}
