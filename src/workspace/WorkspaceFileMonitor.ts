import { type FSWatcher, watch } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'

export interface FileMonitorOptions {
  /** The folder whose tree is watched. */
  root: string
  /** Whether files that are there already go unreported. */
  ignoreInitial: boolean
  /** Tested on paths below the root, with "/". What lies below a matching folder is ignored too. */
  ignored: RegExp[]
  /** A file is reported once nobody has changed it for this long, which is looked after this often. */
  stabilityMs: number
  settlePollMs: number
}

export type FileMonitorEvent = 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir'

export interface FileMonitorHandlers {
  onEvent(event: FileMonitorEvent, path: string): void
  /** Learns of failures after the monitor was ready. It goes on watching. */
  onError(error: unknown): void
}

/** Linux tells of one folder at a time, the others of a whole tree. */
const isTreeWatched = process.platform !== 'linux'
/**
 * One folder that nobody may read, or that is gone, must not keep the others from being watched. Of
 * the root, whoever reads the memory says so.
 */
const harmlessCodes = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM']

/**
 * Reports what other programs change in a folder, until it is closed. It watches folders and not
 * files, and looks only at what the system names: a memory has thousands of files.
 */
export class WorkspaceFileMonitor {
  /** Resolves once every change is noticed; rejects when the folder cannot be watched. */
  readonly ready: Promise<void>
  #options: FileMonitorOptions
  #handlers: FileMonitorHandlers
  #files = new Set<string>()
  #folders = new Map<string, FSWatcher | undefined>()
  /** What has yet to be looked at, and when the system last named it. */
  #named = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(options: FileMonitorOptions, handlers: FileMonitorHandlers) {
    this.#options = options
    this.#handlers = handlers
    this.ready = this.#start()
    // Who closes a monitor early need not wait for it.
    this.ready.catch(() => {})
  }

  async close() {
    this.#isClosed = true
    clearTimeout(this.#timer)
    for (const watcher of this.#folders.values()) watcher?.close()
  }

  async #start() {
    const { root, ignoreInitial } = this.#options
    await this.#enter(root, (file) => {
      if (ignoreInitial) this.#files.add(file)
      else this.#note(file)
    })
    if (this.#isClosed) throw new ProductError('cancelled', 'File monitoring was stopped.')
  }

  /** Watches a folder with all below it, and gives the files that are there. */
  async #enter(folder: string, found: (file: string) => void) {
    let watcher: FSWatcher | undefined
    this.#folders.get(folder)?.close()
    this.#folders.delete(folder)
    try {
      // Before it is read, or what comes in between would stay unknown.
      const isHeard = isTreeWatched && folder !== this.#options.root
      watcher = isHeard ? undefined : this.#watch(folder)
      this.#folders.set(folder, watcher)
      const entries = await readdir(folder, { withFileTypes: true })
      if (this.#isClosed) return
      const inner: Promise<void>[] = []
      for (const entry of entries) {
        const path = `${folder}${sep}${entry.name}`
        // A link may lead out of the workspace or back into it.
        if (!entry.isDirectory()) found(path)
        else if (!this.#isIgnored(path)) inner.push(this.#enter(path, found))
      }
      await Promise.all(inner)
    } catch (error) {
      if (!harmlessCodes.includes(systemErrorCode(error) ?? '')) throw error
      // A folder that has come back meanwhile is watched anew, which must go on.
      if (this.#folders.get(folder) !== watcher) return
      watcher?.close()
      this.#folders.delete(folder)
    }
  }

  #watch(folder: string) {
    const watcher = watch(folder, { recursive: isTreeWatched }, (event, name) => {
      const path = join(folder, name ?? '')
      // Some systems name a folder whenever anything in it changes.
      if (event === 'rename' || !this.#folders.has(path)) this.#note(path)
    })
    return watcher.on('error', (error) => {
      if (!this.#isClosed) this.#handlers.onError(error)
    })
  }

  #isIgnored(path: string) {
    // The folders above the root are the user's business: a workspace may lie in any of them.
    const below = path.slice(this.#options.root.length + 1).replaceAll(sep, '/')
    return below === '' || this.#options.ignored.some((pattern) => pattern.test(below))
  }

  #note(path: string, at = performance.now()) {
    if (this.#isClosed || this.#isIgnored(path)) return
    this.#named.set(path, at)
    this.#lookSoon()
  }

  #lookSoon() {
    this.#timer ??= setTimeout(() => this.#lookAfterNamed(), this.#options.settlePollMs)
  }

  async #lookAfterNamed() {
    const settledAt = performance.now() - this.#options.stabilityMs
    for (const [path, at] of this.#named) {
      if (at > settledAt) continue
      this.#named.delete(path)
      await this.#look(path).catch((error) => this.#handlers.onError(error))
      if (this.#isClosed) return
    }
    this.#timer = undefined
    if (this.#named.size) this.#lookSoon()
  }

  async #look(path: string) {
    const status = await lstat(path).catch(() => undefined)
    if (this.#isClosed) return
    const tell = (event: FileMonitorEvent) => this.#handlers.onEvent(event, path)
    const wasFolder = this.#folders.has(path)
    // It may be another folder by now that has taken the name, with other files of the same names.
    if (wasFolder) {
      this.#leave(path)
      if (!status?.isDirectory()) tell('unlinkDir')
    } else if (status?.isDirectory()) tell('addDir')

    if (status && !status.isDirectory()) {
      tell(this.#files.has(path) ? 'change' : 'add')
      this.#files.add(path)
      return
    }
    // Of a file that came and went between two looks, whoever wrote it may know already.
    if (this.#files.delete(path) || (!status && !wasFolder)) tell('unlink')
    if (status) await this.#enter(path, (file) => this.#note(file))
  }

  #leave(folder: string) {
    const isBelow = (path: string) => path.startsWith(folder + sep)
    for (const [path, watcher] of this.#folders) {
      if (path !== folder && !isBelow(path)) continue
      watcher?.close()
      this.#folders.delete(path)
    }
    // Nobody writes any more what has gone with its folder.
    for (const file of this.#files) if (isBelow(file)) this.#note(file, 0)
  }
}
