import { diagnostics } from './DiagnosticsFacade.ts'

/** For a failure of the storage that nobody waits for, or that must not hold up the rest. */
export function recordStorageFailure(error: unknown) {
  diagnostics.capture('storage.failed', error, { stage: 'storage', outcome: 'failed' })
}
