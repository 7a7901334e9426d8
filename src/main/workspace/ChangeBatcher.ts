import { WorkspaceBusyError } from '../../shared/errors/ProductError.ts'
import type { MemoryFileChange } from '../../shared/records/memoryRepository.ts'
import type { PlacedDocument } from '../../workspace/followMovedFolders.ts'

/** What other programs changed in the memory folder, until it is taken into the index. */
export interface FileChangeBatch {
  /** The memory as it was before the first deletion; empty when nothing was deleted lately. */
  before: PlacedDocument[]
  /** The file that changed last. */
  changedPath: string
  changes: MemoryFileChange[]
}

interface Handlers {
  refresh(batch: FileChangeBatch, signal: AbortSignal): Promise<void>
  /** The batch is lost to the refresh. */
  onFailure(error: unknown, batch: FileChangeBatch): void
}

const pauseMs = 200
const longestBusyPauseMs = 30_000

/** Takes bursts of changes as one, and waits longer and longer while the workspace is busy. */
export class ChangeBatcher {
  #handlers: Handlers
  #pending: FileChangeBatch | undefined
  #timer: NodeJS.Timeout | undefined
  #refresh: Promise<void> | undefined
  #stop = new AbortController()
  #busyFailures = 0

  constructor(handlers: Handlers) {
    this.#handlers = handlers
  }

  enqueue(batch: FileChangeBatch) {
    if (this.#stop.signal.aborted) return
    this.#pending = mergeBatches(this.#pending, batch)
    this.#arm()
  }

  /** Ends when the refresh under way has ended. */
  async stop() {
    this.#stop.abort()
    clearTimeout(this.#timer)
    this.#pending = undefined
    await this.#refresh
  }

  #arm() {
    const isBusy = this.#timer !== undefined || this.#refresh !== undefined
    if (isBusy || !this.#pending || this.#stop.signal.aborted) return
    const busyPauseMs = Math.min(longestBusyPauseMs, 1000 * 2 ** (this.#busyFailures - 1))
    this.#timer = setTimeout(
      () => {
        this.#timer = undefined
        this.#refresh = this.#refreshPending().then(() => {
          this.#refresh = undefined
          this.#arm()
        })
      },
      this.#busyFailures ? busyPauseMs : pauseMs,
    )
  }

  async #refreshPending() {
    const batch = this.#pending!
    this.#pending = undefined
    const { signal } = this.#stop
    try {
      await this.#handlers.refresh(batch, signal)
      this.#busyFailures = 0
    } catch (error) {
      if (signal.aborted) return
      if (error instanceof WorkspaceBusyError) {
        this.#busyFailures += 1
        this.#pending = mergeBatches(batch, this.#pending)
      } else this.#handlers.onFailure(error, batch)
    }
  }
}

function mergeBatches(earlier: FileChangeBatch | undefined, later: FileChangeBatch | undefined) {
  if (!earlier || !later) return earlier ?? later
  const changes = new Map<string, MemoryFileChange>()
  for (const change of [...earlier.changes, ...later.changes]) {
    // Paths that differ in letter case alone may be two files.
    const path = change.relativePath
    const isReplaced = changes.get(path)?.type === 'deleted' && change.type === 'added'
    changes.set(path, isReplaced ? { ...change, type: 'changed' } : change)
  }
  return {
    before: earlier.before.length ? earlier.before : later.before,
    changedPath: later.changedPath,
    changes: [...changes.values()],
  }
}
