import { join, relative, sep } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import { type StartedFileMonitor, startFileMonitor } from '../../workspace/startFileMonitor.ts'
import type { FileMonitorEvent } from '../../workspace/WorkspaceFileMonitor.ts'
import { type ApplyNeeds, applyWorkspaceFileChanges } from './applyWorkspaceFileChanges.ts'
import { ChangeBatcher } from './ChangeBatcher.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'

const burstPauseMs = 2000

/** Takes what other programs do to the memory of a workspace into the index, until it is closed. */
export class MemoryWatch {
  #workspace: string
  #needs: ApplyNeeds
  #batcher: ChangeBatcher
  #monitor: StartedFileMonitor
  /** What was noticed before the memory had been read; null afterwards. */
  #earlyChanges: [FileMonitorEvent, string][] | null = []
  /**
   * The memory before the first deletion of a burst of changes. A moved folder shows as deletions
   * and, often in a later batch, as additions: only this tells where the documents came from.
   */
  #memoryBefore: MemoryDocument[] = []
  #lastChangeAt = Number.NEGATIVE_INFINITY

  constructor(workspace: string, needs: ApplyNeeds) {
    this.#workspace = workspace
    this.#needs = needs
    this.#batcher = new ChangeBatcher({
      refresh: (batch, signal) => applyWorkspaceFileChanges(workspace, batch, signal, needs),
      onFailure: (error, { changedPath }) => this.#reportTrouble(error, changedPath),
    })
    this.#monitor = startFileMonitor(
      {
        root: join(workspace, memoryRoot),
        ignoreInitial: true,
        ignored: [/(^|\/)(\.tav|\.git|node_modules)(\/|$)/],
        stabilityMs: 250,
        settlePollMs: 50,
      },
      {
        onEvent: (event, path) => {
          if (this.#earlyChanges) this.#earlyChanges.push([event, path])
          else this.#noteChange(event, path)
        },
        onError: (error) => this.#reportTrouble(error, workspace),
        onRetry: (attempt) => diagnostics.emit('workspace.watcher', { attempt }),
      },
    )
  }

  /** Reads the memory, which must not begin before every change is noticed. */
  async openMemory() {
    await this.#monitor.ready
    await this.#needs.memory.open(this.#workspace)
    const changes = this.#earlyChanges ?? []
    this.#earlyChanges = null
    for (const [event, path] of changes) this.#noteChange(event, path)
  }

  async close() {
    await Promise.all([this.#monitor.close(), this.#batcher.stop()])
  }

  #noteChange(event: FileMonitorEvent, path: string) {
    const type = changeTypes[event]
    const relativePath = relative(join(this.#workspace, memoryRoot), path).replaceAll(sep, '/')
    if (!type || !/\.md$/i.test(relativePath)) return
    const now = performance.now()
    if (now - this.#lastChangeAt > burstPauseMs) this.#memoryBefore = []
    if (type === 'deleted' && !this.#memoryBefore.length)
      this.#memoryBefore = this.#needs.memory.snapshot()
    this.#lastChangeAt = now
    const changes = [{ relativePath, type }]
    this.#batcher.enqueue({ before: this.#memoryBefore, changedPath: path, changes })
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
