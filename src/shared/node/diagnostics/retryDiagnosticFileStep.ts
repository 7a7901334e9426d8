import { setTimeout as wait } from 'node:timers/promises'
import { isBusyCode, systemErrorCode } from '../../errors/storageErrors.ts'

const delays = [20, 40, 60, 80, 100, 100, 100, 100]

/**
 * Repeats a step of the log while a virus scanner holds its file open, which only Windows allows.
 * Much more impatient than `retryStorageStep`: start-up waits for the log, and nothing in it is the
 * user's.
 */
export async function retryDiagnosticFileStep<T>(step: () => Promise<T>): Promise<T> {
  for (let retries = 0; ; retries++) {
    try {
      return await step()
    } catch (failure) {
      const delay = process.platform === 'win32' ? delays[retries] : undefined
      if (delay === undefined || !isBusyCode(systemErrorCode(failure))) throw failure
      await wait(delay)
    }
  }
}
