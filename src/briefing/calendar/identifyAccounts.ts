import type { RunExternalAccount } from '../../shared/records/externalAccounts.ts'

/**
 * What the accounts are for a briefing. Which of them is the first one changes with accounts that are
 * found elsewhere, and no brief has to be written anew for that.
 */
export function identifyAccounts(accounts: readonly RunExternalAccount[]) {
  return accounts
    .map(({ externalAccountId, providerFamily, resources }) =>
      JSON.stringify([externalAccountId, providerFamily, resources.toSorted()]),
    )
    .sort()
}
