import { AsyncLocalStorage } from 'node:async_hooks'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { SystemTimezone } from '../../shared/node/SystemTimezone.ts'
import type { WorkspaceOpening } from './WorkspaceOpening.ts'
import type { WorkspaceServices } from './WorkspaceServices.ts'

/**
 * The workspace that is open. Whoever answers a request takes a service from here at that moment,
 * because another workspace may have been opened since the last one.
 */
export class CurrentWorkspace {
  /** Counts openings: a read that began before the last one must not be shared with a later read. */
  generation = 0
  /** True once the services stand; false again when an opening fails. */
  isOpen = false
  /** The last one, whether it is under way, open or has ended. */
  opening: WorkspaceOpening | null = null
  #turns = new KeyedSerialQueue()
  #turn = new AsyncLocalStorage<{ isOver: boolean }>()

  /**
   * For all that opens a workspace or reopens its memory: side by side, the slower one would leave
   * the services on a folder that is no longer the open one. Nothing that takes hours may hold it.
   */
  async inTurn<T>(work: () => Promise<T>) {
    if (this.#turn.getStore()?.isOver === false) {
      throw new Error('This work has the turn already, and would wait for itself for ever.')
    }
    return this.#turns.run('workspace', async () => {
      const turn = { isOver: false }
      try {
        return await this.#turn.run(turn, work)
      } finally {
        // What was started meanwhile may ask for a turn of its own from now on.
        turn.isOver = true
      }
    })
  }

  /** Ends the services, also those of an opening that is under way. */
  async end() {
    this.isOpen = false
    await this.opening?.end()
  }

  get path() {
    return this.opening?.folder ?? null
  }

  get id() {
    return this.isOpen ? this.require('memory').manifest.workspaceId : null
  }

  get timezones() {
    return this.opening?.services.memory?.timezones ?? null
  }

  /** The zone in force: that of the workspace, else the computer's. */
  timezone() {
    return this.timezones?.current() ?? new SystemTimezone().timezone()
  }

  requireOpenWorkspace() {
    return this.isOpen && this.path !== null ? this.path : unavailable()
  }

  requireWorkspaceId() {
    return this.id ?? unavailable()
  }

  /** The services of one subsystem, else a failure with the sentence for when nothing is open. */
  require<Name extends keyof WorkspaceServices>(
    name: Name,
    sentence?: string,
  ): WorkspaceServices[Name] {
    if (!this.opening || this.opening.signal.aborted) unavailable(sentence)
    return this.opening.require(name)
  }
}

function unavailable(sentence = 'Open a workspace first'): never {
  throw new ProductError('runtime-unavailable', sentence)
}
