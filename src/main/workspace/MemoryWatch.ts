import { join, relative, sep } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import type { PlacedDocument } from '../../workspace/followMovedFolders.ts'
import { type StartedFileMonitor, startFileMonitor } from '../../workspace/startFileMonitor.ts'
import type { FileMonitorEvent } from '../../workspace/WorkspaceFileMonitor.ts'
import { inBackground } from '../inBackground.ts'
import {
  type ApplyNeeds,
  applyWorkspaceFileChanges,
  followFolders,
} from './applyWorkspaceFileChanges.ts'
import { ChangeBatcher, type FileChangeBatch } from './ChangeBatcher.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'

const burstPauseMs = 2000
const unreadableRetryMs = 10_000
/** After the window, and before the check of memory health that follows each opening. */
const firstLookMs = 3000
/** The window and then the search come first. */
const restMs = 15_000

interface Needs extends ApplyNeeds {
  /** Called whenever the memory's problems may have changed, and when changes are missed from now on. */
  onProblems(): void
}

/** Takes what other programs do to the memory of a workspace into the index, until it is closed. */
export class MemoryWatch {
  /** False when changes cannot be noticed. The memory itself is there all the same. */
  isWatching = true
  #workspace: string
  #needs: Needs
  #batcher: ChangeBatcher
  #monitor: StartedFileMonitor
  #stopListening: () => void
  /** What was noticed before the memory had been read; null afterwards. */
  #earlyChanges: [FileMonitorEvent, string][] | null = []
  /**
   * The memory before the first deletion of a burst of changes. A moved folder shows as deletions
   * and, often in a later batch, as additions: only this tells where the documents came from.
   */
  #memoryBefore: PlacedDocument[] = []
  /** The memory when collections last followed their folders: these may be moved on, or back again. */
  #memoryMoved: PlacedDocument[] = []
  #lastChangeAt = Number.NEGATIVE_INFINITY
  #nextLook: NodeJS.Timeout | undefined
  #rest: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(workspace: string, needs: Needs) {
    this.#workspace = workspace
    this.#needs = needs
    this.#batcher = new ChangeBatcher({
      refresh: (batch, signal) => this.#refresh(batch, signal),
      onFailure: (error, { changedPath }) => this.#reportTrouble(error, changedPath),
    })
    // No system tells what another computer changes on a network drive, and an opening soon after that
    // may take the document for unchanged.
    this.#stopListening = needs.memory.onUnnoticedChange((path) =>
      this.#hear('change', join(workspace, memoryRoot, path)),
    )
    this.#monitor = startFileMonitor(
      {
        root: join(workspace, memoryRoot),
        ignoreInitial: true,
        ignored: [/(^|\/)(\.tav|\.git|node_modules)(\/|$)/],
        stabilityMs: 250,
        settlePollMs: 50,
      },
      {
        onEvent: (event, path) => this.#hear(event, path),
        onError: (error) => this.#missChanges(error),
        onRetry: (attempt) => diagnostics.emit('workspace.watcher', { attempt }),
      },
    )
  }

  /** Reads the memory, which must not begin before every change is noticed. */
  async openMemory() {
    await this.#monitor.ready.catch((error) => {
      if (this.#isClosed) throw error
      // For instance because other programs use all that the system can watch.
      this.#missChanges(error)
    })
    const before = await this.#needs.memory.open(this.#workspace)
    await followFolders(this.#workspace, before, this.#needs).catch((error) =>
      diagnostics.capture('workspace.failed', error),
    )
    const changes = this.#earlyChanges ?? []
    this.#earlyChanges = null
    for (const [event, path] of changes) this.#noteChange(event, path)
    this.#needs.onProblems()
    // The index writes down what it put off for the sake of the window.
    this.#lookAgainIn(firstLookMs)
    const saveCache = () => inBackground(this.#needs.memory.saveCache(), 'storage.failed')
    this.#rest = setTimeout(saveCache, restMs).unref()
  }

  async close() {
    this.#isClosed = true
    this.#stopListening()
    clearTimeout(this.#nextLook)
    clearTimeout(this.#rest)
    await Promise.all([this.#monitor.close(), this.#batcher.stop()])
  }

  async #refresh(batch: FileChangeBatch, signal: AbortSignal) {
    const before = batch.before.length ? [...batch.before, ...this.#memoryMoved] : []
    const changes = { ...batch, before }
    const moved = await applyWorkspaceFileChanges(this.#workspace, changes, signal, this.#needs)
    if (moved) {
      this.#memoryMoved = moved
      // That takes a slow computer longer than a burst lasts, and the folder may be back already.
      this.#lastChangeAt = performance.now()
    }
    if (signal.aborted) return
    this.#lookAfterProblems()
    // The index writes deletions down once there are no more of them.
    if (batch.changes.some(({ type }) => type === 'deleted')) this.#lookAgainIn(burstPauseMs)
  }

  /** Nobody tells when a file can be read again, so it is tried from time to time. */
  #lookAfterProblems() {
    this.#needs.onProblems()
    clearTimeout(this.#nextLook)
    if (this.#needs.memory.problems().unreadable.length) this.#lookAgainIn(unreadableRetryMs)
  }

  #lookAgainIn(pauseMs: number) {
    clearTimeout(this.#nextLook)
    const nothingNew = { before: [], changedPath: this.#workspace, changes: [] }
    this.#nextLook = setTimeout(() => this.#batcher.enqueue(nothingNew), pauseMs).unref()
  }

  #hear(event: FileMonitorEvent, path: string) {
    if (this.#earlyChanges) this.#earlyChanges.push([event, path])
    else this.#noteChange(event, path)
  }

  #noteChange(event: FileMonitorEvent, path: string) {
    const type = changeTypes[event]
    const relativePath = relative(join(this.#workspace, memoryRoot), path).replaceAll(sep, '/')
    if (!type || !/\.md$/i.test(relativePath)) return
    const now = performance.now()
    if (now - this.#lastChangeAt > burstPauseMs) {
      this.#memoryBefore = []
      this.#memoryMoved = []
    }
    if (type === 'deleted' && !this.#memoryBefore.length)
      this.#memoryBefore = this.#needs.memory.snapshot()
    this.#lastChangeAt = now
    const changes = [{ relativePath, type }]
    this.#batcher.enqueue({ before: this.#memoryBefore, changedPath: path, changes })
  }

  #missChanges(error: unknown) {
    this.isWatching = false
    this.#reportTrouble(error, this.#workspace)
    // Until the memory is open, there is nobody to tell.
    if (!this.#earlyChanges) this.#needs.onProblems()
  }

  #reportTrouble(error: unknown, path: string) {
    diagnostics.capture('workspace.failed', error)
    sendWorkspaceEvent(this.#needs.sendToWindow, { type: 'conflict', path })
  }
}

const changeTypes = {
  add: 'added',
  change: 'changed',
  unlink: 'deleted',
  addDir: undefined,
  unlinkDir: undefined,
} as const
