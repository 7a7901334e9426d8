const lifetimeMs = 60_000
/** A source that isn't there may come at any moment. */
const emptyLifetimeMs = 5000

/** What a source has found, looked for anew when it is a minute old. */
export class SourceCatalog<Found> {
  #empty: Found
  #discover: () => Promise<Found | null>
  #found: Found
  #expiresAt = 0
  #discovery: Promise<Found> | null = null
  /** When it was last looked for. */
  refreshedAt = ''

  /** `discover` answers null when the source isn't there. */
  constructor(empty: Found, discover: () => Promise<Found | null>) {
    this.#empty = empty
    this.#found = empty
    this.#discover = discover
  }

  /** After a failed discovery the next request tries again. */
  async read() {
    return Date.now() < this.#expiresAt ? this.#found : this.refresh()
  }

  /** Joins a discovery that is already under way. */
  refresh() {
    this.#expiresAt = 0
    this.#discovery ??= this.#look().finally(() => {
      this.#discovery = null
    })
    return this.#discovery
  }

  async #look() {
    const found = await this.#discover()
    const now = Date.now()
    this.#found = found ?? this.#empty
    this.#expiresAt = now + (found ? lifetimeMs : emptyLifetimeMs)
    this.refreshedAt = new Date(now).toISOString()
    return this.#found
  }
}
