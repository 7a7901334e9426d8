import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import type { WorkspaceProblems } from '../../shared/records/workspaceEvents.ts'
import { inBackground } from '../inBackground.ts'
import type { ApplyNeeds } from './applyWorkspaceFileChanges.ts'
import type { CurrentWorkspace } from './CurrentWorkspace.ts'
import { FolderPresence } from './FolderPresence.ts'
import { LibraryWatch } from './LibraryWatch.ts'
import { MemoryWatch } from './MemoryWatch.ts'
import { resumeLibraryQueue } from './resumeLibraryQueue.ts'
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
  #library: LibraryWatch | null = null
  /** Imports under way: nobody needs to be told that nothing is watched meanwhile. */
  #imports = 0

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
    // When the workspace opens, the library comes later and begins by itself.
    if (this.#needs.workspace.isOpen) inBackground(this.startLibraryWatch(), 'import.failed')
  }

  /** Follows what other programs do in the library of the open workspace, if it has one. */
  async startLibraryWatch() {
    const { opening } = this.#needs.workspace
    const library = opening?.services.library
    // Whoever has stopped watching the memory starts both again.
    if (!library || opening.signal.aborted || this.#library || !this.#memory) return
    const { folder, manifest } = opening
    this.#library = new LibraryWatch(join(folder, manifest.libraryRoot), library, (failure) =>
      this.#reportTrouble(failure, folder),
    )
    await this.#library.start()
  }

  async stopLibraryWatch() {
    const library = this.#library
    this.#library = null
    await library?.close()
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

  /**
   * Runs an import while no document is read and nothing is watched. It may take hours, so it holds
   * no turn; when it ends, its workspace may no longer be the open one.
   */
  async runExclusiveLibraryImport<T>(step: () => Promise<T>) {
    const { workspace } = this.#needs
    workspace.requireOpenWorkspace()
    const opening = workspace.opening!
    const { queue } = opening.require('library')
    queue.pause()
    this.#imports += 1
    let isCancelled = false
    try {
      await this.#stopMonitors()
      return await step()
    } catch (failure) {
      isCancelled = failure instanceof ProductError && failure.code === 'cancelled'
      throw failure
    } finally {
      this.#imports -= 1
      if (!opening.signal.aborted && this.#imports === 0) {
        await workspace.inTurn(async () => {
          if (!opening.signal.aborted) await this.startWorkspaceWatchers(opening.folder)
        })
        if (!isCancelled) await resumeLibraryQueue(opening)
      }
    }
  }

  problems(): WorkspaceProblems {
    const isWatched = this.#memory?.isWatching ?? this.#imports > 0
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
    await Promise.all([memory?.close(), this.stopLibraryWatch()])
  }

  #reportTrouble(failure: unknown, workspace: string) {
    diagnostics.capture('workspace.failed', failure)
    sendWorkspaceEvent(this.#needs.sendToWindow, { type: 'conflict', path: workspace })
  }

  /** The monitors follow the folder that they were started on, not the one that takes its place. */
  #watchPresence(workspace: string) {
    const { workspace: current, sendToWindow } = this.#needs
    const presence = new FolderPresence(join(workspace, memoryRoot), {
      onLost: () => this.#reportTrouble(workspaceGoneError(), workspace),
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
