import type { ConnectorStatusListEntry } from '../../../shared/records/connectors.ts'
import type {
  AccountProviderFamily,
  AccountResource,
} from '../../../shared/records/externalAccounts.ts'
import { accountFamilyOf, connectorScopeAccountId } from '../connectorIds.ts'

export interface AccountRoute extends ConnectorStatusListEntry {
  externalAccountId: string
  runtimeProviderId: string
  resource: AccountResource
}

/** An account as one AI provider reaches it. */
export interface RoutedAccount {
  externalAccountId: string
  runtimeProviderId: string
  providerFamily: AccountProviderFamily
  routes: AccountRoute[]
  /** Whose account it is, as soon as one route tells it. */
  accountAddress: string | null
  identityRevisionHash: string | null
  /** All routes to mail and meetings have told it. */
  isVerified: boolean
}

/** The connectors of one provider serve one account, unless they turn out to be signed in to several. */
export function groupAccountRoutes(entries: readonly ConnectorStatusListEntry[]) {
  const services = new Map<string, AccountRoute[]>()
  for (const entry of entries) {
    if (!isAccountRoute(entry)) continue
    const { externalAccountId } = entry
    services.set(externalAccountId, [...(services.get(externalAccountId) ?? []), entry])
  }
  return [...services.values()]
    .flatMap(splitByIdentity)
    .sort((a, b) => (a.externalAccountId < b.externalAccountId ? -1 : 1))
}

function isAccountRoute(entry: ConnectorStatusListEntry): entry is AccountRoute {
  return Boolean(entry.externalAccountId && entry.runtimeProviderId && entry.resource)
}

function splitByIdentity(routes: AccountRoute[]) {
  const identities = new Set(routes.flatMap((route) => route.identityRevisionHash ?? []))
  // With ChatGPT each app is connected by itself, perhaps to another account.
  const isAlone = ({ runtimeProviderId, identityRevisionHash }: AccountRoute) =>
    identities.size > 1 || (runtimeProviderId === 'openai' && !identityRevisionHash)
  const together = routes.filter((route) => !isAlone(route))
  return [
    ...(together.length > 0 ? [routedAccount(together[0]!.externalAccountId, together)] : []),
    ...routes.filter(isAlone).map((route) => routedAccount(scopeOf(route), [route])),
  ]
}

function routedAccount(externalAccountId: string, routes: AccountRoute[]): RoutedAccount {
  const { runtimeProviderId, connectorId } = routes[0]!
  const known = routes.find(({ identityRevisionHash }) => identityRevisionHash)
  const telling = routes.filter(({ resource }) => resource !== 'files')
  return {
    externalAccountId,
    runtimeProviderId,
    routes,
    providerFamily: accountFamilyOf(connectorId)!,
    accountAddress: known?.accountAddress ?? null,
    identityRevisionHash: known?.identityRevisionHash ?? null,
    isVerified: (telling.length > 0 ? telling : routes).every(
      (route) => route.identityRevisionHash,
    ),
  }
}

export function scopeOf({ runtimeProviderId, connectorId }: AccountRoute) {
  return connectorScopeAccountId(runtimeProviderId, accountFamilyOf(connectorId)!, connectorId)
}
