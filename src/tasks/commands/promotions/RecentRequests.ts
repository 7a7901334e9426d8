/**
 * Holds entries in memory only, so they end with the process. Expired ones are dropped whenever
 * `keep` or `find` runs, without a timer. The insertion order of the map serves as the order of
 * age, which `keep` maintains.
 */
const lifetimeMs = 3_600_000
const maximumEntries = 100

/** What conversations may come back to within an hour, the last one of each. */
export class RecentRequests<Entry> {
  #clock: { now(): Date }
  #entries = new Map<string, { entry: Entry; expiresMs: number }>()

  constructor(clock: { now(): Date }) {
    this.#clock = clock
  }

  /** Answers until when it is kept. */
  keep(conversationId: string, entry: Entry) {
    this.#dropExpired()
    // Deleting first moves a renewed conversation to the end and frees its place, so renewing one
    // of 100 evicts no other.
    this.#entries.delete(conversationId)
    const [oldest] = this.#entries.keys()
    if (this.#entries.size >= maximumEntries) this.#entries.delete(oldest!)
    const expiresMs = this.#clock.now().getTime() + lifetimeMs
    this.#entries.set(conversationId, { entry, expiresMs })
    return new Date(expiresMs).toISOString()
  }

  find(conversationId: string) {
    this.#dropExpired()
    return this.#entries.get(conversationId)?.entry
  }

  forget(conversationId: string) {
    this.#entries.delete(conversationId)
  }

  #dropExpired() {
    const now = this.#clock.now().getTime()
    // An entry kept at 12:00 is already gone at 13:00 sharp.
    for (const [key, { expiresMs }] of this.#entries)
      if (expiresMs <= now) this.#entries.delete(key)
  }
}
