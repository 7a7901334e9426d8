import { AsyncLocalStorage } from 'node:async_hooks'
import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError, WorkspaceBusyError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { retryStorageStep } from '../../shared/node/storage/retryStorageStep.ts'
import { TurnLock } from '../../shared/node/storage/TurnLock.ts'
import { watchStorageOperation } from '../../shared/node/storage/watchStorageOperation.ts'
import { writeCoordinationRoot } from './writeCoordinationRoot.ts'

export interface WriteTurnOptions {
  /** Ends the wait for the turn. The work itself is not interrupted. */
  signal?: AbortSignal
  /** Shortens the wait. */
  waitMs?: number
}

/** The turn that the present chain of work has, whichever coordinator gave it. */
const heldTurn = new AsyncLocalStorage<{ workspace: string; active: boolean }>()

/** Lets everything that changes one workspace, in any process, happen one after the other. */
export class WorkspaceWriteCoordinator {
  #waitMs: number
  #folder: string

  constructor(waitMs = 30_000, coordinationRoot = writeCoordinationRoot()) {
    this.#waitMs = waitMs
    this.#folder = coordinationRoot
  }

  /** Whether the caller works in this workspace's turn. Takes the workspace's real path. */
  isHeld(workspace: string) {
    const turn = heldTurn.getStore()
    return turn?.active === true && turn.workspace === workspaceKey(workspace)
  }

  /** Runs the work in the workspace's turn; at once when the caller already has it. */
  async run<T>(
    path: string,
    work: () => Promise<T>,
    { signal, waitMs = this.#waitMs }: WriteTurnOptions = {},
  ): Promise<T> {
    assertNotCancelled(signal)
    const root = await realpath(path)
    if (this.isHeld(root)) return work()
    // Two such works, each in the other's workspace, would wait for each other.
    if (heldTurn.getStore()?.active)
      throw new ProductError('conflict', 'A write cannot switch workspaces before it finishes.')
    if (!Number.isFinite(waitMs))
      throw new ProductError('validation-failed', 'Invalid workspace wait budget.')

    const startedAt = performance.now()
    const workspace = workspaceKey(root)
    const claims = join(this.#folder, sha256Hex(workspace))
    try {
      const lock = new TurnLock(claims, {
        waitMs: Math.min(Math.max(waitMs, 0), this.#waitMs),
        busyError: () => new WorkspaceBusyError(),
        retry: retryStorageStep,
        watch: (look) => watchStorageOperation('writer-claims', look),
        assertWanted: () => assertNotCancelled(signal),
        onReclaimed: () => diagnostics.emit('storage.write-reclaimed', { ...completed, count: 1 }),
        onCleanupFailed: (failure) =>
          diagnostics.capture('storage.write-cleanup-failed', failure, failed),
      })
      const result = await lock.run(() => {
        assertNotCancelled(signal)
        return workInTurn(workspace, work)
      })
      diagnostics.emit('storage.write-scope', { ...completed, durationMs: since(startedAt) })
      return result
    } catch (failure) {
      reportFailure(failure, since(startedAt))
      throw failure
    }
  }
}

const completed = { stage: 'storage', outcome: 'completed' } as const
const failed = { stage: 'storage', outcome: 'failed' } as const

async function workInTurn<T>(workspace: string, work: () => Promise<T>) {
  const turn = { workspace, active: true }
  try {
    return await heldTurn.run(turn, work)
  } finally {
    // Work that was started here and goes on must take a turn of its own from now on.
    turn.active = false
  }
}

function reportFailure(failure: unknown, durationMs: number) {
  if (failure instanceof ProductError && failure.code === 'cancelled')
    diagnostics.emit('storage.write-scope', { stage: 'storage', outcome: 'cancelled', durationMs })
  else if (failure instanceof WorkspaceBusyError)
    diagnostics.emit('storage.write-deferred', { stage: 'storage', outcome: 'queued', durationMs })
  else diagnostics.capture('storage.write-rejected', failure, { ...failed, durationMs })
}

function assertNotCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted)
    throw new ProductError('cancelled', 'The change was cancelled before it was saved.')
}

function workspaceKey(path: string) {
  const absolutePath = resolve(path)
  return process.platform === 'win32' ? absolutePath.toLowerCase() : absolutePath
}

function since(startedAt: number) {
  return Math.round(performance.now() - startedAt)
}
