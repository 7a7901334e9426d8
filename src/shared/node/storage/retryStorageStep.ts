/*
 * Runs a storage step again after busy errors, waiting longer each time, and reports when a repeat
 * succeeded.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { diagnostics } from '../../diagnostics/DiagnosticsFacade.ts'
import { isBusyCode, systemErrorCode } from '../../errors/storageErrors.ts'
import type { WriteCheck } from './writeCheck.ts'

/**
 * Seven waits allow eight attempts, with 2,575 ms of waiting in all.
 */
const StorageRetryDelays = [25, 50, 100, 200, 400, 800, 1000]

/** Repeats a step while a virus scanner, sync client or editor holds the file open. */
export async function retryStorageStep<T>(step: () => T | Promise<T>, check?: WriteCheck) {
  const startedAt = performance.now()
  for (let retries = 0; ; retries++) {
    // Stands outside the try, so a failing check ends the loop instead of being retried. It runs
    // before each attempt, since its answer may change during a wait.
    await check?.()
    try {
      const result = await step()
      if (retries > 0) reportRecovery(retries, performance.now() - startedAt)
      return result
    } catch (failure) {
      const delay = StorageRetryDelays[retries]
      if (delay === undefined || !isBusyCode(systemErrorCode(failure))) throw failure
      await wait(delay)
    }
  }
}

function reportRecovery(retries: number, duration: number) {
  diagnostics.emit('storage.recovered', {
    stage: 'storage',
    attempt: retries,
    durationMs: Math.round(duration),
    outcome: 'completed',
  })
}
