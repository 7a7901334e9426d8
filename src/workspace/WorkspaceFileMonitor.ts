import { relative, sep } from 'node:path'
import { type FSWatcher, watch } from 'chokidar'
import { ProductError } from '../shared/errors/ProductError.ts'

export interface FileMonitorOptions {
  /** The folder whose tree is watched. */
  root: string
  /** Whether files that are there already go unreported. */
  ignoreInitial: boolean
  /** Tested on paths below the root, with "/". What lies below a matching folder is ignored too. */
  ignored: RegExp[]
  /** A file is reported once its size has stayed the same for this long. */
  stabilityMs: number
  settlePollMs: number
}

export type FileMonitorEvent = 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir'

export interface FileMonitorHandlers {
  onEvent(event: FileMonitorEvent, path: string): void
  /** Learns of failures after the monitor was ready. It goes on watching. */
  onError(error: unknown): void
}

/** Reports what other programs change in a folder, until it is closed. */
export class WorkspaceFileMonitor {
  /** Resolves once every change is noticed; rejects when the folder cannot be watched. */
  readonly ready: Promise<void>
  #watcher: FSWatcher
  #closing: Promise<void> | undefined
  #fail!: (error: unknown) => void

  constructor(options: FileMonitorOptions, { onEvent, onError }: FileMonitorHandlers) {
    const { root, ignoreInitial, ignored, stabilityMs, settlePollMs } = options
    this.#watcher = watch(root, {
      ignoreInitial,
      // The folders above the root are the user's business: a workspace may lie in any of them.
      ignored: (path) => {
        const below = relative(root, path).replaceAll(sep, '/')
        return below !== '' && ignored.some((pattern) => pattern.test(below))
      },
      // A link may lead out of the workspace or back into it.
      followSymlinks: false,
      // One folder that nobody may read must not keep the others from being watched.
      ignorePermissionErrors: true,
      awaitWriteFinish: { stabilityThreshold: stabilityMs, pollInterval: settlePollMs },
    })
    let isReady = false
    this.ready = new Promise((resolve, reject) => {
      this.#fail = reject
      this.#watcher.once('ready', () => {
        isReady = true
        resolve()
      })
    })
    // Who closes a monitor early need not wait for it.
    this.ready.catch(() => {})
    this.#watcher.on('error', (error) => {
      if (this.#closing) return
      if (isReady) onError(error)
      else this.#fail(error)
    })
    this.#watcher.on('all', (event, path) => {
      if (!this.#closing) onEvent(event as FileMonitorEvent, path)
    })
  }

  close() {
    this.#closing ??= this.#watcher.close()
    this.#fail(new ProductError('cancelled', 'File monitoring was stopped.'))
    return this.#closing
  }
}
