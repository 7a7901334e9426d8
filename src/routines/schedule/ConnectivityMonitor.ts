import type { DesktopNetwork } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'

/** Only `offline` makes runs wait; `unknown` is no reason to. */
export type Connectivity = 'online' | 'offline' | 'unknown'

interface Needs {
  network: DesktopNetwork
  clock: SystemClock
}

const intervalMs = 5_000

/** Knows whether the computer is online, and looks for changes while somebody listens. */
export class ConnectivityMonitor {
  #needs: Needs
  #listeners = new Set<() => void>()
  #last: Connectivity = 'unknown'
  #isFailing = false
  #stop = () => {}

  constructor(needs: Needs) {
    this.#needs = needs
  }

  state(): Connectivity {
    try {
      const isOnline = this.#needs.network.isOnline()
      this.#isFailing = false
      return isOnline ? 'online' : 'offline'
    } catch (error) {
      if (!this.#isFailing) diagnostics.capture('routine.connectivity-unavailable', error)
      this.#isFailing = true
      return 'unknown'
    }
  }

  onChange(listener: () => void) {
    const call = () => listener()
    if (this.#listeners.size === 0) {
      this.#last = this.state()
      this.#lookSoon()
    }
    this.#listeners.add(call)
    return () => {
      this.#listeners.delete(call)
      if (this.#listeners.size === 0) this.#stop()
    }
  }

  #lookSoon() {
    this.#stop = this.#needs.clock.after(intervalMs, () => {
      // Before the listeners, of whom the last may end the watch.
      this.#lookSoon()
      const previous = this.#last
      this.#last = this.state()
      if (this.#last !== previous) for (const listener of [...this.#listeners]) listener()
    })
  }
}
