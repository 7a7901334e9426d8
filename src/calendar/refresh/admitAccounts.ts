/*
 * Settles which calendar accounts a work reads. The discovered accounts, and stored ones that were
 * asked for but are absent now, are offered to the acquisition scopes under a key made of range,
 * timezone and profile. The scope that comes back is checked against its schema, narrowed to the
 * accounts asked for and compared with those discovered now: matches are to be read, the others
 * are unavailable. assertCurrent runs before the scope is captured, before it is resolved and
 * before it is used.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type AcquisitionScope,
  acquisitionScopeSchema,
} from '../../shared/node/supervision/acquisitionScope.ts'
import type { CalendarAccount, CalendarStateFile } from '../../shared/records/calendar.ts'
import { assertCurrent } from './assertCurrent.ts'
import type { RefreshContext } from './RefreshContext.ts'

type AccountIdentity = Pick<CalendarAccount, 'accountId' | 'identityKey' | 'connectorId'>
type AdmittedAccount = Extract<AcquisitionScope, { resource: 'calendar' }>['accounts'][number]

interface Admitted {
  accounts: CalendarAccount[]
  /** Admitted, but not to be found now; blocked when they are somebody else's now. */
  unavailable: (AccountIdentity & { isBlocked: boolean })[]
}

/**
 * A work reads the accounts that its first turn has found, whatever comes or goes meanwhile. Without
 * a work, those that are there.
 */
export async function admitAccounts(
  context: RefreshContext,
  discovered: CalendarAccount[],
): Promise<Admitted> {
  const { request, store } = context
  const { accountKeys, collectionOperation, execution } = request
  const scopes = execution.acquisitionScopes
  if (!collectionOperation || !scopes) return { accounts: discovered, unavailable: [] }

  await assertCurrent(request)
  const { providerId } = request.runProfile
  const found = discovered.map((account) => admittedAccount(account, providerId))
  // The store is read only when accounts were asked for by key, because only then can one be
  // missing.
  const stored = accountKeys ? storedAccounts(await store.read(), accountKeys, found) : []
  const accounts = [...found, ...stored]
  const keys = new Set(accounts.map(({ accountId }) => sha256Hex(accountId)))
  // Keys are hashes and cannot be turned back into account ids, so those that fit no found or
  // stored account are handed on as they are.
  const unresolvedTargets = accountKeys?.filter((key) => !keys.has(key)) ?? []
  const key = scopeKey(context)
  let scope = await scopes.capture(key, {
    resource: 'calendar',
    accounts,
    ...(unresolvedTargets.length > 0 && { unresolvedTargets }),
  })
  // This looks at the scope that came back, which may be an earlier one, and not at the keys
  // above. What is still open in it is resolved with the accounts found now.
  if (scope.resource === 'calendar' && scope.unresolvedTargets?.length) {
    await assertCurrent(request)
    scope = await scopes.resolveCalendar(key, found)
  }
  // A failed parse leaves data undefined, so the check below catches both a malformed scope and
  // one for another resource.
  const admitted = acquisitionScopeSchema.safeParse(scope).data
  if (admitted?.resource !== 'calendar') {
    const message = 'Admitted calendar discovery could not be verified.'
    throw new ProductError('uncertain-outcome', message)
  }
  await assertCurrent(request)
  // The scope may hold more accounts than this request wants. A missing accountKeys lets all of
  // them through, an empty list none.
  const wanted = [...admitted.accounts, ...(admitted.resolvedAccounts ?? [])].filter(
    ({ accountId }) => !accountKeys || accountKeys.includes(sha256Hex(accountId)),
  )
  // Returns the discovered records and not the admitted ones, so the reading uses each account's
  // present identity.
  return {
    accounts: discovered.filter((account) => wanted.some((each) => isSame(each, account))),
    unavailable: wanted
      .filter((each) => !discovered.some((account) => isSame(each, account)))
      .map((account) => ({
        ...identityOf(account),
        isBlocked: discovered.some(
          ({ accountId, identityRevisionHash }) =>
            accountId === account.accountId && identityRevisionHash !== null,
        ),
      })),
  }
}

function identityOf({ accountId, identityKey, connectorId }: AccountIdentity): AccountIdentity {
  return { accountId, identityKey, connectorId }
}

/** With what was known of an account without an address, which may get one before the next turn. */
function admittedAccount(account: CalendarAccount, providerId: string): AdmittedAccount {
  const { accountId, connectorId, identityRevisionHash: identityRevision = null } = account
  if (account.address) return identityOf(account)
  // Only an account without an address gets sourceAccess; isSame relies on this when it accepts a
  // changed identity key.
  const access = { providerId, connectorId, resource: 'calendar' as const, accountId }
  return { ...identityOf(account), sourceAccess: { ...access, identityRevision } }
}

function isSame({ sourceAccess, ...admitted }: AdmittedAccount, account: CalendarAccount) {
  const { accountId, connectorId, identityKey, address, identityRevisionHash } = account
  // Account id and connector have to agree in any case; only the identity key may have changed.
  if (admitted.accountId !== accountId || admitted.connectorId !== connectorId) return false
  if (admitted.identityKey === identityKey) return true
  // Another routine may have found out meanwhile whose account it is.
  const known = sourceAccess?.identityRevision
  // The account must have an address by now, and a revision recorded at admission must still be
  // the present one; if none was recorded, id and connector are enough. An account admitted with
  // its address has no sourceAccess, so a new identity key makes it a different account.
  return Boolean(sourceAccess && address) && (!known || known === identityRevisionHash)
}

/** Accounts that were asked for and are known only from earlier, each under a single identity. */
function storedAccounts(
  { accounts }: CalendarStateFile,
  accountKeys: string[],
  found: AccountIdentity[],
) {
  // An entry counts only if it names its account and connector and is filed under its own identity
  // key.
  const known = Object.entries(accounts).flatMap(
    ([key, { accountId, connectorId, identityKey }]) =>
      accountId && connectorId && identityKey === key
        ? [{ accountId, identityKey, connectorId }]
        : [],
  )
  // An account id stored under two identities is left out, since nothing here tells which is
  // meant. Its key then ends up among the unresolved targets.
  return known.filter(
    ({ accountId }) =>
      accountKeys.includes(sha256Hex(accountId)) &&
      !found.some((account) => account.accountId === accountId) &&
      known.filter((account) => account.accountId === accountId).length === 1,
  )
}

/**
 * The account keys are not part of it, so requests for different accounts of one range and profile
 * arrive at the same key.
 */
function scopeKey({ range: { from, to }, timezone, request }: RefreshContext) {
  const { providerId, connectionId = '', accountScope = '' } = request.runProfile
  const profile = [providerId, connectionId, accountScope]
  return sha256Hex(JSON.stringify(['calendar-discovery-v2', { from, to }, timezone, profile]))
}
