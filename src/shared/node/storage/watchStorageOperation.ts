import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticFields } from '../../records/diagnosticFields.ts'

const patienceMs = 5000

/** Leaves a note in the log when a step on a slow or hanging drive is still not done. */
export async function watchStorageOperation<T>(
  storageOperation: NonNullable<DiagnosticFields['storageOperation']>,
  operation: () => Promise<T>,
) {
  const timer = setTimeout(() => {
    diagnostics.emit('storage.io-pending', { storageOperation, durationMs: patienceMs })
  }, patienceMs)
  // The note is not worth keeping the application alive.
  timer.unref()
  try {
    return await operation()
  } finally {
    clearTimeout(timer)
  }
}
