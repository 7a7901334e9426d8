import { AsyncLocalStorage } from 'node:async_hooks'

const providerFree = new AsyncLocalStorage<true>()

/** Work that may only finish what is saved asked for the AI provider. */
export class RoutineProviderRequired extends Error {
  override readonly name = 'RoutineProviderRequired'

  constructor() {
    super('Saved work requires provider access to continue.')
  }
}

/** Runs work in which every use of the AI provider fails, also after an await or in a callback. */
export function runProviderFree<T>(work: () => T): T {
  return providerFree.run(true, work)
}

/** Stands before every use of the AI provider. */
export function assertProviderAccess() {
  if (providerFree.getStore()) throw new RoutineProviderRequired()
}
