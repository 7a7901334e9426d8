/** The time and the timers of everything that waits, so that tests can move them. */
export interface SystemClock {
  /** The wall clock: it goes on while the computer sleeps, and the user can set it. */
  now(): Date
  /** Milliseconds since some moment; nobody can set them, and on Linux they leave out sleep. */
  monotonic(): number
  /** Calls back once, at once for a delay below 0, unless what it answers was called before. */
  after(delayMs: number, callback: () => void): () => void
}
