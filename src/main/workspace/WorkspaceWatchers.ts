import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import type { WorkspaceProblems } from '../../shared/records/workspaceEvents.ts'
import type { ApplyNeeds } from './applyWorkspaceFileChanges.ts'
import type { CurrentWorkspace } from './CurrentWorkspace.ts'
import { FolderPresence } from './FolderPresence.ts'
import { MemoryWatch } from './MemoryWatch.ts'
import { sendWorkspaceEvent } from './sendWorkspaceEvent.ts'
import { workspaceGoneError } from './workspaceFailure.ts'

interface Needs extends ApplyNeeds {
  workspace: CurrentWorkspace
}

/** Keeps the application in step with what other programs do in the folder of the workspace. */
export class WorkspaceWatchers {
  #needs: Needs
  #memory: MemoryWatch | null = null
  /** As the window knows them. */
  #problems: WorkspaceProblems | undefined
  #presence: FolderPresence | null = null

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reads the memory of the workspace and follows all that changes in it from then on. */
  async startWorkspaceWatchers(workspace: string) {
    await this.#stopMonitors()
    this.#presence ??= this.#watchPresence(workspace)
    this.#memory = new MemoryWatch(workspace, {
      ...this.#needs,
      onProblems: () => this.#announceProblems(),
    })
    try {
      await this.#memory.openMemory()
    } catch (error) {
      this.#needs.workspace.isOpen = false
      await this.#stopMonitors()
      throw error
    }
  }

  async stopWorkspaceWatchers() {
    this.#presence?.close()
    this.#presence = null
    await this.#stopMonitors()
  }

  /** For changes that the application makes itself: the whole memory is read anew after them. */
  async runWithWatchersStopped<T>(workspace: string, change: () => Promise<T>) {
    await this.#stopMonitors()
    try {
      return await change()
    } finally {
      await this.startWorkspaceWatchers(workspace)
    }
  }

  problems(): WorkspaceProblems {
    const isWatched = this.#memory?.isWatching ?? false
    return { ...this.#needs.memory.problems(), isWatched }
  }

  #announceProblems() {
    const problems = this.problems()
    if (isDeepStrictEqual(problems, this.#problems)) return
    this.#problems = problems
    this.#needs.sendToWindow('workspace.problems.changed', problems)
  }

  async #stopMonitors() {
    const memory = this.#memory
    this.#memory = null
    await memory?.close()
  }

  /** The monitors follow the folder that they were started on, not the one that takes its place. */
  #watchPresence(workspace: string) {
    const { workspace: current, sendToWindow } = this.#needs
    const presence = new FolderPresence(join(workspace, memoryRoot), {
      onLost: () => {
        diagnostics.capture('workspace.failed', workspaceGoneError())
        sendWorkspaceEvent(sendToWindow, { type: 'conflict', path: workspace })
      },
      onReturn: () =>
        current.inTurn(async () => {
          if (presence.isClosed) return
          await this.startWorkspaceWatchers(workspace)
          current.isOpen = true
          const refresh = { memoryRefresh: 'full', path: workspace } as const
          sendWorkspaceEvent(sendToWindow, { type: 'changed', ...refresh })
        }),
    })
    return presence
  }
}
