/*
 * Gives callers one ready promise and one close, however many monitors are opened behind them. A
 * loop opens a monitor and waits for it; after an EINTR it closes it, pauses and opens the next.
 * The stop promise is raced against these waits, so the deadline or a close can end them, and the
 * first reason given is the one reported.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import {
  type FileMonitorHandlers,
  type FileMonitorOptions,
  WorkspaceFileMonitor,
} from './WorkspaceFileMonitor.ts'

const longestStartMs = 60_000
const pausesMs = [100, 500]

export type StartedFileMonitor = Pick<WorkspaceFileMonitor, 'ready' | 'close'>

/** Starts a monitor, again when the system interrupted the start, and gives up after a minute. */
export function startFileMonitor(
  options: FileMonitorOptions,
  handlers: FileMonitorHandlers & { onRetry?(attempt: number): void },
  open = (): StartedFileMonitor => new WorkspaceFileMonitor(options, handlers),
): StartedFileMonitor {
  let monitor: StartedFileMonitor | undefined
  let stop!: (reason: ProductError) => void
  let stopReason: ProductError | undefined
  const stopped = new Promise<never>((_, reject) => {
    stop = (reason) => {
      stopReason ??= reason
      reject(stopReason)
    }
  })
  stopped.catch(() => {})
  const deadline = setTimeout(() => {
    const message = 'File monitoring did not become ready. Reopen the workspace to try again.'
    stop(new ProductError('runtime-unavailable', message))
  }, longestStartMs)

  const start = async () => {
    for (let attempt = 0; ; attempt += 1) {
      monitor = open()
      try {
        return await Promise.race([stopped, monitor.ready])
      } catch (error) {
        await monitor.close()
        // Attempts 0 and 1 have a pause and attempt 2 has none, so there are at most three starts.
        const pauseMs = pausesMs[attempt]
        if (stopReason || pauseMs === undefined || systemErrorCode(error) !== 'EINTR')
          throw stopReason ?? error
        handlers.onRetry?.(attempt + 1)
        await Promise.race([stopped, pause(pauseMs)])
      }
    }
  }
  const ready = start().finally(() => clearTimeout(deadline))
  // Callers may close without ever awaiting ready, and its rejection must not count as unhandled
  // then.
  ready.catch(() => {})

  let closing: Promise<void> | undefined
  const close = async () => {
    stop(new ProductError('cancelled', 'File monitoring was stopped.'))
    // The loop may close this same monitor once stop rejects its wait, so a monitor's close must
    // bear being called twice.
    await monitor?.close()
    await ready.catch(() => {})
  }
  return {
    ready,
    close() {
      closing ??= close()
      return closing
    },
  }
}

function pause(ms: number) {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
