/*
 * Reduces the accounts to what may be read from them and how many are included; `context` is left
 * for the caller to add.
 */
import type { AccountResource, ExternalAccount } from '../records/externalAccounts.ts'

/** What there is to learn from. */
export interface SetupResources {
  mail: boolean
  calendar: boolean
  accountCount: number
  /** The user has chosen documents, conversations or mails. */
  context: boolean
}

export function setupResourcesFromAccounts(
  accounts: readonly Pick<ExternalAccount, 'included' | 'resources'>[],
): Omit<SetupResources, 'context'> {
  const included = accounts.filter((account) => account.included)
  // One and the same resource must be both enabled and readable; two resources with one flag each
  // don't add up.
  const mayRead = (wanted: AccountResource) =>
    included.some(({ resources }) =>
      resources.some(
        ({ resource, enabled, readEnabled }) => resource === wanted && enabled && readEnabled,
      ),
    )
  return { mail: mayRead('mail'), calendar: mayRead('calendar'), accountCount: included.length }
}
