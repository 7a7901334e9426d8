import { AsyncLocalStorage } from 'node:async_hooks'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'

interface MutationScope {
  journal: MutationJournal
  active: boolean
}

/** The journal of the routine work to which the present chain of work belongs. */
const scopes = new AsyncLocalStorage<MutationScope>()

/** A journal, or what makes one of the journal that has heard of the changes so far. */
export type JournalChoice =
  MutationJournal | ((outer: MutationJournal | undefined) => MutationJournal)

/** Lets the journal hear of every change of memory that the work makes, until the work ends. */
export async function withMutationJournal<T>(choice: JournalChoice, work: () => Promise<T>) {
  const journal = typeof choice === 'function' ? choice(scopes.getStore()?.journal) : choice
  const scope = { journal, active: true }
  try {
    return await scopes.run(scope, work)
  } finally {
    scope.active = false
  }
}

/** The journal that wants to hear of a change, if any. Fails when its work has ended already. */
export function currentJournal() {
  const scope = scopes.getStore()
  if (scope && !scope.active)
    throw new ProductError('cancelled', 'The routine write scope has closed.')
  return scope?.journal
}

/** Fails when the change belongs to routine work that has ended or was superseded. */
export async function assertMutationScopeCurrent() {
  await currentJournal()?.assertCurrent?.()
  // It may have ended while the journal looked.
  currentJournal()
}
