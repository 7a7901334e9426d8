/*
 * Settles, for mail or for calendars, which accounts the work may read and for which dates. A
 * failure that still stands, or a deferral, replaces the listing; otherwise the accounts are
 * listed and inspected, and an error there is classified and saved. In each case the scope is then
 * admitted under a key of the resource, and its range becomes that of the collection. Callers get
 * both the accounts as listed now and those admitted, which may differ. Mail has to be discovered
 * before calendars, since its dates hold for both.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { classifySourceFailure } from '../../../shared/node/errors/classifySourceFailure.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import type { AcquisitionScope } from '../../../shared/node/supervision/acquisitionScope.ts'
import type { CalendarAccount } from '../../../shared/records/calendar.ts'
import type { MailAccount } from '../../../shared/records/emailTriage.ts'
import type { RoutineProblem } from '../../../shared/records/routineProgress.ts'
import type { SourceAccess } from '../../../shared/records/sources.ts'
import type { CollectionFailure, SourceResource } from './CollectedSources.ts'
import type { Collection } from './Collection.ts'
import { scopeKey, uncertain } from './SavedProgress.ts'

/** An account as its router lists it now. */
export type DiscoveredAccount = { sourceAccess: SourceAccess; identityKey: string } & (
  | { resource: 'mail'; account: MailAccount }
  | { resource: 'calendar'; account: CalendarAccount }
)

/**
 * The two lists answer different questions: accounts is what can be reached now, admitted is what
 * the work is bound to. After a failure the first is empty, while the second may still have
 * entries.
 */
export interface Discovery {
  resource: SourceResource
  accounts: DiscoveredAccount[]
  /** Those that the work may read, whatever comes or goes meanwhile. */
  admitted: { accountId: string; identityKey: string; sourceAccess: SourceAccess }[]
  failure?: CollectionFailure
  observedAt: string
  /**
   * False while a discovery that was pending when the scope was captured hasn't been resolved; an
   * empty list then doesn't mean that there are no accounts.
   */
  isSettled: boolean
}

/** Finds the accounts of a resource, and admits those that the work found first. */
export async function discoverSources(
  collection: Collection,
  resource: SourceResource,
): Promise<Discovery> {
  let failure = await findStandingFailure(collection, resource)
  let accounts: DiscoveredAccount[] = []
  if (!failure) {
    try {
      accounts = await listAccounts(collection, resource)
    } catch (error) {
      // Fatal errors end the turn and aren't saved as a failure of the source.
      if (collection.isFatal(error)) throw error
      failure = await saveFailure(collection, resource, error)
    }
  }
  const isAvailable = failure === undefined
  // This runs after a failure too, so that the scope exists, is marked as pending, and can be
  // resolved by a later listing.
  const scope = await admit(collection, { resource, accounts, isAvailable })
  if (!scope.range) throw uncertain('Captured source dates are unavailable.')
  collection.range = scope.range
  // The old failure is cleared after the scope was admitted; if admitting throws, it is still
  // there for the next turn.
  if (isAvailable) await collection.saved.removeDiscoveryFailure(resource)
  // Accounts that were resolved later, after a pending discovery, count as admitted just like the
  // first ones.
  const admitted = [...scope.accounts, ...(scope.resolvedAccounts ?? [])].map(
    ({ accountId, identityKey, sourceAccess }) => {
      // An admitted account without its access can't be compared with the present one, so the work
      // stops instead of reading it.
      if (sourceAccess) return { accountId, identityKey, sourceAccess }
      throw uncertain('Captured source identity is unavailable.')
    },
  )
  return {
    resource,
    accounts,
    admitted,
    observedAt: collection.now,
    ...(failure && { failure }),
    isSettled: !scope.discoveryPending || scope.discoveryResolved === true,
  }
}

/** Why the accounts need not be looked for now. */
async function findStandingFailure(
  collection: Collection,
  resource: SourceResource,
): Promise<CollectionFailure | undefined> {
  const { saved, request } = collection
  const { execution } = request
  const earlier = await saved.discoveryFailure(resource)
  const deferred = await execution.dependencies.beforeDiscovery(resource)
  // A deferral goes before a saved failure and isn't saved itself; it is asked for again on each
  // turn.
  if (deferred?.deferredFrom) return deferralOf(deferred, { resource, access: null, stage: 'scan' })
  if (!earlier) return undefined
  // Looking again takes both a different operation and this resource among its targets. The same
  // operation, resumed, keeps the failure it has saved.
  const isRepeated =
    earlier.operation !== execution.sourceOperation &&
    execution.sourceDiscoveryTargets.includes(resource)
  if (isRepeated) return undefined
  const { from, through, failure, observedAt } = earlier
  // The mailboxes come first, and set the dates for all.
  if (resource === 'mail') collection.range = { from, through }
  return { access: null, resource, failure, observedAt }
}

/** Another work already recovers the source, and tells of it. */
export function deferralOf(
  deferred: RoutineProblem,
  source: Pick<CollectionFailure, 'access' | 'resource'> & { stage: SourceFailure['stage'] },
): CollectionFailure {
  const { access, resource, stage } = source
  // This code is a fallback for a deferral that brings no cause of its own.
  const code = deferred.code === 'permission-blocked' ? 'permission' : 'unavailable'
  return {
    access,
    resource,
    observedAt: deferred.deferredFrom!.observedAt,
    failure: deferred.cause ?? { stage, code, count: 1 },
    deferred: access ? { ...deferred, sourceAccess: access } : deferred,
  }
}

async function listAccounts(
  collection: Collection,
  resource: SourceResource,
): Promise<DiscoveredAccount[]> {
  const { needs, request } = collection
  const { profile } = request
  const found: DiscoveredAccount[] = []
  if (resource === 'calendar') {
    const accounts = await collection.ask('discovery', () => needs.calendar.accounts(profile))
    for (const account of accounts) {
      const sourceAccess = await collection.inspect(account.accountId, account.connectorId)
      // An account that can't be inspected is left out of the listing, and the others are still
      // found.
      if (sourceAccess)
        found.push({ resource, account, sourceAccess, identityKey: account.identityKey })
    }
    return found
  }
  const { accounts, state } = await collection.ask('discovery', () => needs.mail.access(profile))
  // Throwing turns this into a saved failure; an empty list would look like a user without
  // mailboxes.
  if (state === 'unavailable' || state === 'checking')
    throw new ProductError('runtime-unavailable', 'Mail inventory is unavailable.')
  for (const account of accounts) {
    const sourceAccess = await collection.inspect(account.accountId, account.provider)
    if (sourceAccess)
      found.push({ resource, account, sourceAccess, identityKey: mailAccountIdentity(account) })
  }
  return found
}

async function admit(
  { request, range }: Collection,
  {
    resource,
    accounts,
    isAvailable,
  }: Pick<Discovery, 'resource' | 'accounts'> & { isAvailable: boolean },
): Promise<AcquisitionScope> {
  const { acquisitionScopes } = request.execution
  const key = scopeKey(resource)
  // When the listing worked this is false, and spreading false adds nothing, so the mark is absent
  // rather than set to false.
  const pending = !isAvailable && { discoveryPending: true as const }
  if (resource === 'mail') {
    // The check for provider narrows the type, as the list could hold accounts of both kinds;
    // those of the other kind would be dropped.
    const own = accounts.flatMap(({ account, identityKey, sourceAccess }) =>
      'provider' in account
        ? [{ accountId: account.accountId, provider: account.provider, identityKey, sourceAccess }]
        : [],
    )
    // Capturing comes first, since resolving looks up the scope under the same key. The accounts
    // go to both, so that a scope captured while pending can still take them in.
    await acquisitionScopes.capture(key, { resource, range, accounts: own, ...pending })
    return acquisitionScopes.resolveMail(key, own, isAvailable)
  }
  const own = accounts.flatMap(({ account, identityKey, sourceAccess }) =>
    'connectorId' in account
      ? [
          {
            accountId: account.accountId,
            connectorId: account.connectorId,
            identityKey,
            sourceAccess,
          },
        ]
      : [],
  )
  await acquisitionScopes.capture(key, { resource, range, accounts: own, ...pending })
  return acquisitionScopes.resolveCalendar(key, own, isAvailable)
}

/**
 * The same moment is saved and returned, so that a later turn which finds the failure standing
 * tells the same time.
 */
async function saveFailure(
  { saved, range, request, now: observedAt }: Collection,
  resource: SourceResource,
  error: unknown,
): Promise<CollectionFailure> {
  const failure = classifySourceFailure(error, 'scan')
  const operation = request.execution.sourceOperation
  await saved.saveDiscoveryFailure({ ...range, resource, operation, failure, observedAt })
  return { access: null, resource, failure, observedAt }
}
