import { EventEmitter, once } from 'node:events'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { timeLimit } from '../../shared/timeLimit.ts'
import type { RuntimeConnection } from '../ProviderRuntime.ts'

interface Rules {
  /** Work may ask for the place of any that is less urgent. */
  urgency: 'bulk' | 'normal' | 'waiting-user'
  /** Leaves the last place to work that is not. */
  isBackground?: true
  /** How many routines may run side by side, this one included. */
  routines?: number
  /** May take one more place for a second run at its side. */
  mayNest?: true
  /** Such a second run. */
  isNested?: true
}

const purposes = {
  interactive: { urgency: 'waiting-user' },
  'email-draft': { urgency: 'waiting-user' },
  'source-read': { urgency: 'normal' },
  'account-identity': { urgency: 'normal' },
  'obligation-capture': { urgency: 'normal' },
  'library-analysis': { urgency: 'bulk' },
  'scheduled-routine': { urgency: 'normal', isBackground: true, routines: 1, mayNest: true },
  'setup-source': { urgency: 'normal', isBackground: true, routines: 2 },
  'manual-maintenance': { urgency: 'normal', isBackground: true, mayNest: true },
  'briefing-meeting': { urgency: 'normal', isBackground: true, isNested: true },
  'routine-review': { urgency: 'normal', isBackground: true, isNested: true },
} satisfies Record<string, Rules>

/** What a run is for. */
export type CapacityPurpose = keyof typeof purposes

/** A place among the runs that a connection bears at once. */
export interface CapacityLease {
  /** Any further call does nothing. */
  release(): void
}

interface CapacityOptions {
  /**
   * More urgent work needs the place: the holder should end its own at once, release the lease and
   * wait for another. Perhaps called again until it has. Without it the place is kept to the end.
   */
  onWanted?(): void
  /** Waits for a place until this is aborted. */
  signal?: AbortSignal
}

interface Place {
  connectionId: string
  /** How many runs the connection bears. */
  capacity: number
  purpose: CapacityPurpose
  onWanted: (() => void) | undefined
}

interface Needs {
  connection(profile: RunProfile): RuntimeConnection
}

const mostRuns = 4
/** How long one holder may take to give its place back, before the next is asked, too. */
const patienceMs = 1000
const urgencies: Rules['urgency'][] = ['bulk', 'normal', 'waiting-user']

/** Shares out the few runs that each AI connection bears at once. The user's own work comes first. */
export class AiCapacityArbiter {
  #needs: Needs
  /** Oldest first. */
  #places = new Set<Place>()
  #waiting = new Set<Place>()
  /** Connections on which nothing may begin; null for all. */
  #suspensions = new Set<{ connectionId: string | null }>()
  #changes = new EventEmitter().setMaxListeners(0)

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** How many runs the connection of the profile bears at once. */
  async capacity(profile: RunProfile) {
    const { maxConcurrentRuns } = await this.#needs
      .connection(profile)
      .runtime.inspectCapabilities()
    return Math.min(mostRuns, maxConcurrentRuns)
  }

  /** A place for one run, or null when less urgent work can't make room and nobody wants to wait. */
  async acquireRunCapacity(
    purpose: CapacityPurpose,
    profile: RunProfile,
    { onWanted, signal }: CapacityOptions = {},
  ): Promise<CapacityLease | null> {
    const { connectionId } = this.#needs.connection(profile)
    const place = { connectionId, capacity: await this.capacity(profile), purpose, onWanted }
    if (this.#take(place)) return this.#leaseOf(place)
    this.#waiting.add(place)
    try {
      const isTaken =
        (await this.#makeRoom(place, signal)) ||
        (signal && (await this.#until(() => this.#take(place), signal)))
      return isTaken ? this.#leaseOf(place) : null
    } finally {
      this.#waiting.delete(place)
      this.#changes.emit('change')
    }
  }

  /** Lets no further work begin on the connection, or on any, until the answered function is called. */
  suspend(connectionId: string | null = null) {
    const suspension = { connectionId }
    this.#suspensions.add(suspension)
    return () => {
      this.#suspensions.delete(suspension)
      this.#changes.emit('change')
    }
  }

  /** False when the signal is aborted before every place is free, on the connection or on all. */
  async waitForIdle(signal: AbortSignal, connectionId: string | null = null) {
    const held = () => (connectionId === null ? [...this.#places] : this.#placesOn(connectionId))
    // Work that can't be asked may outlast the signal, and then nobody else should have stopped.
    const canEnd = () => held().every(({ onWanted }) => onWanted)
    if (!(await this.#until(canEnd, signal))) return false
    for (const { onWanted } of held()) onWanted?.()
    return this.#until(() => held().length === 0, signal)
  }

  /** For another workspace: what still holds a place belongs to the one before. */
  reset() {
    this.#places.clear()
    this.#changes.emit('change')
  }

  #leaseOf(place: Place): CapacityLease {
    return {
      release: () => {
        if (this.#places.delete(place)) this.#changes.emit('change')
      },
    }
  }

  #take(place: Place) {
    const isFree = this.#isFree(place, this.#placesOn(place.connectionId))
    if (isFree) this.#places.add(place)
    return isFree
  }

  #isFree(place: Place, held: Place[]) {
    const isSuspended = [...this.#suspensions].some(
      ({ connectionId }) => connectionId === null || connectionId === place.connectionId,
    )
    const isOutranked = [...this.#waiting].some(
      (other) => other.connectionId === place.connectionId && isLessUrgent(place, other),
    )
    return !isSuspended && !isOutranked && hasRoom(place, held)
  }

  /** Asks the holders of less urgent work, the newest first, until there is a place. */
  async #makeRoom(place: Place, signal?: AbortSignal) {
    const held = this.#placesOn(place.connectionId)
    const holders = held.filter((holder) => holder.onWanted && isLessUrgent(holder, place))
    // Nobody stops for nothing, as when a routine may not begin beside another.
    const rest = held.filter((holder) => !holders.includes(holder))
    if (!this.#isFree(place, rest)) return false
    for (const holder of holders.reverse()) {
      if (signal?.aborted) return false
      holder.onWanted?.()
      const patience = timeLimit(patienceMs)
      const limit = signal ? AbortSignal.any([signal, patience]) : patience
      await this.#until(() => !this.#places.has(holder), limit)
      if (this.#take(place)) return true
    }
    return false
  }

  #placesOn(connectionId: string) {
    return [...this.#places].filter((place) => place.connectionId === connectionId)
  }

  /** Answers false when the signal is aborted before the condition holds. */
  async #until(condition: () => boolean, signal: AbortSignal) {
    while (!condition()) {
      if (signal.aborted) return false
      await once(this.#changes, 'change', { signal }).catch(() => {})
    }
    return true
  }
}

function hasRoom({ purpose, capacity }: Place, held: Place[]) {
  const { isBackground, routines, isNested }: Rules = purposes[purpose]
  if (!isBackground) return held.length < capacity
  if (held.length >= Math.max(1, capacity - 1)) return false
  const others = held.map((other): Rules => purposes[other.purpose])
  if (routines) return others.filter((other) => other.routines).length < routines
  if (!isNested) return true
  return others.some((other) => other.mayNest) && !others.some((other) => other.isNested)
}

function isLessUrgent(place: Place, other: Place) {
  const rank = ({ purpose }: Place) => urgencies.indexOf(purposes[purpose].urgency)
  return rank(place) < rank(other)
}
