import { relative, sep } from 'node:path'
import { findLibraryChanges } from '../../library/files/findLibraryChanges.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { isIgnoredLibraryFile } from '../../shared/library/libraryFileNames.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { InspectionQueue } from '../../workspace/InspectionQueue.ts'
import { type StartedFileMonitor, startFileMonitor } from '../../workspace/startFileMonitor.ts'
import type { FileMonitorEvent } from '../../workspace/WorkspaceFileMonitor.ts'
import { FolderPresence } from './FolderPresence.ts'
import type { WorkspaceLibrary } from './openings/openLibrary.ts'

type Library = Pick<WorkspaceLibrary, 'catalog' | 'files' | 'imports' | 'states'>

/** Stands in the queue for all that has gone, which takes no time for each: no path is empty. */
const whatHasGone = ''

/** Takes what other programs do in the library folder into the catalog, until it is closed. */
export class LibraryWatch {
  #root: string
  #library: Library
  #onTrouble: (failure: unknown) => void
  #monitor: StartedFileMonitor | undefined
  #queue: InspectionQueue<Date> | undefined
  #presence: FolderPresence
  /** What has gone counts first: then a file that came is known to be a renamed one. */
  #gone = new Map<string, Date>()
  #isClosed = false

  constructor(root: string, library: Library, onTrouble: (failure: unknown) => void) {
    this.#root = root
    this.#library = library
    this.#onTrouble = onTrouble
    this.#presence = new FolderPresence(root, { onLost() {}, onReturn: () => this.start() })
  }

  /** Takes in what has changed since the last time, and follows what changes from now on. */
  async start() {
    await this.#stop()
    if (this.#isClosed) return
    const queue = new InspectionQueue<Date>(
      (path, noticedAt, signal) => this.#inspect(path, noticedAt, signal),
      (failure) => diagnostics.capture('import.failed', failure),
    )
    this.#queue = queue
    this.#monitor = startFileMonitor(
      {
        root: this.#root,
        ignoreInitial: true,
        ignored: [/(^|\/)\.tav-copy-/, /(^|\/)\.DS_Store$/],
        stabilityMs: 350,
        settlePollMs: 75,
      },
      {
        onEvent: (event, path) => this.#hear(event, path),
        onError: this.#onTrouble,
        onRetry: (attempt) => diagnostics.emit('workspace.watcher', { attempt }),
      },
    )
    // Where the system can't watch so many folders, the next opening finds what has changed.
    await this.#monitor.ready.catch((failure) => {
      if (!this.#isClosed) diagnostics.capture('workspace.failed', failure)
    })
    if (this.#isClosed) return
    const { gone, changed } = await findLibraryChanges(this.#root, this.#library)
    if (this.#isClosed || this.#queue !== queue) return
    for (const path of gone) this.#note(path, false)
    for (const path of changed) this.#note(path, true)
    queue.start()
  }

  async close() {
    this.#isClosed = true
    this.#presence.close()
    await this.#stop()
  }

  async #stop() {
    const [monitor, queue] = [this.#monitor, this.#queue]
    this.#monitor = undefined
    this.#queue = undefined
    this.#gone.clear()
    await Promise.all([monitor?.close(), queue?.stop()])
  }

  #hear(event: FileMonitorEvent, file: string) {
    if (event !== 'add' && event !== 'change' && event !== 'unlink') return
    const path = relative(this.#root, file).replaceAll(sep, '/')
    const isPresent = event !== 'unlink'
    if (isPresent && this.#library.imports.isCommittingLibraryPath(path)) return
    if (!isIgnoredLibraryFile(path)) this.#note(path, isPresent)
  }

  #note(path: string, isPresent: boolean) {
    const at = new Date()
    if (isPresent) this.#gone.delete(path)
    else this.#gone.set(path, at)
    this.#queue?.enqueue(isPresent ? path : whatHasGone, at)
  }

  async #inspect(path: string, noticedAt: Date, signal: AbortSignal) {
    const { files } = this.#library
    // With its drive, the whole folder goes, and all is as it was when that returns.
    if (!(await pathExists(this.#root))) return
    for (const [gone, noticedAt] of this.#gone) {
      signal.throwIfAborted()
      this.#gone.delete(gone)
      await files
        .markMissing(gone, { noticedAt })
        .catch((failure) => diagnostics.capture('import.failed', failure))
    }
    if (path !== whatHasGone) await files.catalogFile(path, { signal, noticedAt })
  }
}
