/*
 * Judges from a connector catalog whether the source behind a work was switched off, can be read
 * now, or still belongs to the same accounts. Browser research is looked up among the catalog's
 * entries, anything else among the accounts that matchingExternalAccounts finds, with their routes
 * narrowed by routesOf. The answers depend on the work's recorded failure as well, since that can
 * name the connector, account and identity revision. With nothing matched, a source counts as
 * neither withheld nor ready.
 */
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { ConnectorStatusList } from '../../shared/records/connectors.ts'
import type { ExternalAccount } from '../../shared/records/externalAccounts.ts'
import { dependencyResource, matchingExternalAccounts, sourceAccessOf } from './workDependencies.ts'

export type SourceCatalog = Pick<ConnectorStatusList, 'accounts' | 'entries'>

/** Whether the user has taken a work's source away: then nobody need be asked about it. */
export function isSourceWithheld(catalog: SourceCatalog, work: WorkRecord) {
  if (dependencyResource(work) === 'browser-research') {
    return browserEntries(catalog, work).some(
      ({ enabled, readEnabled }) => !enabled || !readEnabled,
    )
  }
  // One bad account or route is enough. An account left out of the catalog's included ones matters
  // just for a work that depends on it by name, because matchingExternalAccounts drops it for a
  // work that reads all accounts.
  return matchingExternalAccounts(work, catalog).some(
    (account) =>
      !account.included ||
      account.identityState === 'changed' ||
      routesOf(work, account).some(({ enabled, readEnabled }) => !enabled || !readEnabled),
  )
}

/** Whether a work's source can be read now. */
export function isSourceReady(catalog: SourceCatalog, work: WorkRecord) {
  if (dependencyResource(work) === 'browser-research') {
    // A null runtimeProviderId passes browserEntries but is refused here, while an unknown
    // connection is accepted without availableInSession, unlike for accounts below.
    return browserEntries(catalog, work).some(
      ({ runtimeProviderId, enabled, readEnabled, connectionState }) =>
        runtimeProviderId !== null &&
        enabled &&
        readEnabled &&
        (connectionState === 'connected' || connectionState === 'unknown'),
    )
  }
  const revision = sourceAccessOf(work)?.identityRevision
  // One fitting account with one fitting route suffices, so this is not the opposite of
  // isSourceWithheld: with one route connected and another switched off, both answer true.
  return matchingExternalAccounts(work, catalog).some(
    (account) =>
      account.included &&
      isIdentified(account) &&
      (!revision || account.identityRevisionHash === revision) &&
      routesOf(work, account).some(
        ({ enabled, readEnabled, connectionState, availableInSession }) =>
          enabled &&
          readEnabled &&
          (connectionState === 'connected' ||
            (connectionState === 'unknown' && availableInSession)),
      ),
  )
}

/** One of its connectors is enough to tell whose it is: an empty mailbox never does. */
function isIdentified({ identityState, accountAddress }: ExternalAccount) {
  return identityState === 'verified' || (identityState === 'unverified' && accountAddress !== null)
}

/** Whether the same people's accounts still lie behind a work's source. */
export function hasSameAccounts(before: SourceCatalog, after: SourceCatalog, work: WorkRecord) {
  const found = matchingExternalAccounts(work, after)
  // Accounts that are new in `after` are ignored, and so is a null hash in `before`. From a:h1 and
  // b:null, a later a:h1 alone gives true, but a:h2 gives false.
  return matchingExternalAccounts(work, before).every(
    ({ externalAccountId, identityRevisionHash }) =>
      identityRevisionHash === null ||
      found.some(
        (account) =>
          account.externalAccountId === externalAccountId &&
          account.identityRevisionHash === identityRevisionHash,
      ),
  )
}

function browserEntries({ entries }: SourceCatalog, { providerId }: WorkRecord) {
  return entries.filter(
    ({ connectorId, runtimeProviderId }) =>
      connectorId === 'browser-research' && (runtimeProviderId ?? providerId) === providerId,
  )
}

/** The ways to an account by which a work reads it. */
export function routesOf(work: WorkRecord, { resources }: ExternalAccount) {
  const resource = dependencyResource(work)
  const connectorId = sourceAccessOf(work)?.connectorId
  return resources.filter(
    (route) => route.resource === resource && (!connectorId || route.connectorId === connectorId),
  )
}
