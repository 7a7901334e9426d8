import type { SetupJourneyCoordinator } from '../../setup/SetupJourneyCoordinator.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { SystemTimezone } from '../../shared/node/SystemTimezone.ts'
import type { TimezoneResolver } from '../../shared/TimezoneResolver.ts'

/**
 * The workspace that is open and its services, filled and emptied by `openWorkspace`. Whoever
 * answers a request takes a service from here at that moment, because another workspace may have
 * been opened since the last one.
 */
export class CurrentWorkspace {
  /** Counts openings: a read that began before the last one must not be shared with a later read. */
  generation = 0
  /** True once the services stand; false again when an opening fails. */
  isOpen = false
  path: string | null = null
  id: string | null = null
  timezones: TimezoneResolver | null = null
  setupJourney: SetupJourneyCoordinator | null = null
  #turns = new KeyedSerialQueue()

  /**
   * For all that opens a workspace or reopens its memory: side by side, the slower one would leave
   * the services on a folder that is no longer the open one.
   */
  inTurn<T>(work: () => Promise<T>) {
    return this.#turns.run('workspace', work)
  }

  /** The zone in force: that of the workspace, else the computer's. */
  timezone() {
    return this.timezones?.current() ?? new SystemTimezone().timezone()
  }

  requireOpenWorkspace() {
    return this.isOpen && this.path !== null ? this.path : unavailable()
  }

  requireWorkspaceId() {
    return this.isOpen && this.id !== null ? this.id : unavailable()
  }

  requireTimezones() {
    return this.timezones ?? unavailable()
  }

  requireSetupJourney() {
    return this.setupJourney ?? unavailable()
  }
}

function unavailable(): never {
  throw new ProductError('runtime-unavailable', 'Open a workspace first')
}
