import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * Runs something that outlives whoever starts it, and is no part of that work. Otherwise a timer or a
 * queue begun within a routine's turn would keep the turn's limits: the next run could not use the AI
 * or change the memory, because that turn may not any more.
 */
export const runDetached: <T>(work: () => T) => T = AsyncLocalStorage.snapshot()
