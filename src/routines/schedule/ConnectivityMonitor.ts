import type { DesktopNetwork } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'

interface Needs {
  network: DesktopNetwork
  clock: SystemClock
}

const intervalMs = 5_000

/** Knows whether the computer is online, and looks for changes while somebody listens. */
export class ConnectivityMonitor {
  #needs: Needs
  #listeners = new Set<() => void>()
  #wasOnline = true
  #isFailing = false
  #stop = () => {}

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Also true when nobody can tell: a run that fails comes back, one that waits may never start. */
  isOnline() {
    try {
      const isOnline = this.#needs.network.isOnline()
      this.#isFailing = false
      return isOnline
    } catch (error) {
      if (!this.#isFailing) diagnostics.capture('routine.connectivity-unavailable', error)
      this.#isFailing = true
      return true
    }
  }

  onChange(listener: () => void) {
    const call = () => listener()
    if (this.#listeners.size === 0) {
      this.#wasOnline = this.isOnline()
      this.#lookLater()
    }
    this.#listeners.add(call)
    return () => {
      this.#listeners.delete(call)
      if (this.#listeners.size === 0) this.#stop()
    }
  }

  #lookLater() {
    this.#stop = this.#needs.clock.after(intervalMs, () => {
      // Before the listeners: the last of them may end the watch.
      this.#lookLater()
      const wasOnline = this.#wasOnline
      this.#wasOnline = this.isOnline()
      if (this.#wasOnline !== wasOnline) for (const listener of [...this.#listeners]) listener()
    })
  }
}
