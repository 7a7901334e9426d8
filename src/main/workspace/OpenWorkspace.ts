import type { SetupJourneyCoordinator } from '../../setup/SetupJourneyCoordinator.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { TimezoneResolver } from '../../shared/TimezoneResolver.ts'

/**
 * The workspace that is open and its services, filled and emptied by `openWorkspace`. Whoever
 * answers a request takes a service from here at that moment, because another workspace may have
 * been opened since the last one.
 */
export class OpenWorkspace {
  /** Counts openings: a read that began before the last one must not be shared with a later read. */
  generation = 0
  /** True once the services stand; false again when an opening fails. */
  isOpen = false
  path: string | null = null
  id: string | null = null
  timezones: TimezoneResolver | null = null
  setupJourney: SetupJourneyCoordinator | null = null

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
