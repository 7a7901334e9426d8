/** How much one turn on LinkedIn may take; times in milliseconds. */
export const LinkedInBudgets = {
  /** Of a whole turn. */
  batchMs: 600_000,
  /** To find out who is signed in, or to read one conversation or post. */
  acquisitionMs: 180_000,
  /** To find the next few conversations or posts. */
  discoveryMs: 300_000,
  judgmentMs: 120_000,
  /** Found at a time. */
  discoveryPageSize: 5,
  /** Conversations read or judged in one turn. */
  batchSize: 8,
  /** Of all runs of a turn together. */
  mostReads: 100,
  /** From then on, a run ends when a search finds nothing new and yet no end. */
  mostIdleTurns: 10,
}
