/*
 * Lets an admitted scope grow by the accounts it was still looking for, and refuses any other
 * change. Found accounts go into resolvedAccounts, while accounts keeps what was admitted at
 * first. Merging an observation and uniting two findings both build a new scope, parse it and put
 * it through assertAcquisitionScopeChange before returning it. Where there is nothing to add, an
 * input is returned as it is.
 */
import { ProductError } from '../../errors/ProductError.ts'
import { isSameJson } from '../../isSameJson.ts'
import {
  type AcquisitionScope,
  acquisitionScopeSchema,
  resolvesTarget,
} from './acquisitionScope.ts'

/**
 * The admitted scope with those observed accounts that it was still looking for. Nothing else may
 * join it: a retry must never read more than the user's work was admitted for.
 */
export function mergeAcquisitionScope(
  admitted: AcquisitionScope,
  observed: AcquisitionScope,
  isDiscoveryFinished: boolean,
): AcquisitionScope {
  if (admitted.resource !== observed.resource) throw scopeChanged()
  const isPending = awaitsDiscovery(admitted)
  // Until discovery has finished, the observed list may be incomplete, and taking it now would
  // mark the search as resolved too early.
  if (isPending && !isDiscoveryFinished) return admitted

  const resolved = admitted.resolvedAccounts ?? []
  const known = new Set([...admitted.accounts, ...resolved].map(({ accountId }) => accountId))
  // While discovery is pending, each account not yet known joins. Otherwise it must also resolve a
  // target: with 'a' admitted and 'b' sought, observing 'a', 'b' and 'c' adds just 'b'.
  const found = acquisitionScopeSchema
    .parse(observed)
    .accounts.filter(
      ({ accountId }) =>
        !known.has(accountId) && (isPending || resolvesTarget(admitted, accountId)),
    )
  // A pending scope goes on even with nothing found, because the end of its discovery still has to
  // be recorded.
  if (!isPending && !found.length) return admitted

  const merged = acquisitionScopeSchema.parse({
    ...admitted,
    resolvedAccounts: [...resolved, ...found],
    ...(isPending && { discoveryResolved: true }),
  })
  assertAcquisitionScopeChange(admitted, merged)
  return merged
}

/** What two works of the same scope have found of its accounts, taken together. */
export function uniteAcquisitionScopes(first: AcquisitionScope, second: AcquisitionScope) {
  if (isSameJson(first, second)) return first
  if (first.resource !== second.resource) throw scopeChanged()
  // For an account that both have found, the copy of the first is kept. If the second holds a
  // different copy, the check against it below throws.
  const known = byId(first)
  const resolvedAccounts = [
    ...(first.resolvedAccounts ?? []),
    ...(second.resolvedAccounts ?? []).filter(({ accountId }) => !known.has(accountId)),
  ]
  const united = acquisitionScopeSchema.parse({
    ...first,
    ...(resolvedAccounts.length > 0 && { resolvedAccounts }),
    ...((first.discoveryResolved ?? second.discoveryResolved) && { discoveryResolved: true }),
  })
  // The union must be a permitted change of both scopes. This also refuses two scopes whose
  // admitted parts differ.
  assertAcquisitionScopeChange(first, united)
  assertAcquisitionScopeChange(second, united)
  return united
}

/** Refuses every change of an admitted scope but the finding of accounts that it was looking for. */
export function assertAcquisitionScopeChange(
  admitted: AcquisitionScope,
  proposed: AcquisitionScope,
) {
  if (isSameJson(admitted, proposed)) return
  const proposedAccounts = byId(proposed)
  const admittedAccounts = byId(admitted)
  // True just for the change that ends discovery. Once that is recorded, a further account has to
  // resolve a target.
  const endsDiscovery = awaitsDiscovery(admitted) && proposed.discoveryResolved === true
  // A resolved discovery can't be reopened, and an account once found can neither vanish nor
  // change.
  const isAllowed =
    fixedPart(admitted) === fixedPart(proposed) &&
    (!admitted.discoveryResolved || proposed.discoveryResolved === true) &&
    [...admittedAccounts].every(([id, account]) => proposedAccounts.get(id) === account) &&
    [...proposedAccounts.keys()].every(
      (id) => admittedAccounts.has(id) || endsDiscovery || resolvesTarget(admitted, id),
    )
  if (!isAllowed) throw scopeChanged()
}

function awaitsDiscovery({ discoveryPending, discoveryResolved }: AcquisitionScope) {
  return discoveryPending === true && !discoveryResolved
}

function byId({ resolvedAccounts = [] }: AcquisitionScope) {
  // Accounts are compared as JSON text, so a different order of keys counts as a change too.
  return new Map(resolvedAccounts.map((account) => [account.accountId, JSON.stringify(account)]))
}

function fixedPart(scope: AcquisitionScope) {
  const { resolvedAccounts: _, discoveryResolved: __, ...fixed } = scope
  return JSON.stringify(fixed)
}

function scopeChanged() {
  return new ProductError('uncertain-outcome', 'Admitted acquisition scope cannot be changed.')
}
