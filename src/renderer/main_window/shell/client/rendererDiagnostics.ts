import { DiagnosticEmitter } from '../../../../shared/diagnostics/DiagnosticEmitter.ts'
import { invoke } from './requests.ts'

/** Records technical events of the window in the application's log. Never fails. */
export const rendererDiagnostics = new DiagnosticEmitter('renderer', (record) => {
  invoke('diagnostics.record', { records: [record] }).catch(() => {})
})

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
