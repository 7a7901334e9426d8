/*
 * Measures a policy against the defaults of a new workspace: it lists what goes beyond them,
 * hashes that list, or returns a copy with it taken away. Listing and taking away share the
 * default limits and the two tests at the end. A kind of right that is added to the list needs its
 * counterpart in the removal, or a stripped policy would still show it.
 */
import {
  DefaultAuthorizedAccounts,
  DefaultConnectorAuthorities,
  DefaultEnabledCapabilities,
} from '../../shared/node/accounts/defaultAuthorities.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { type WorkspacePolicy, workspacePolicySchema } from '../../shared/records/actionPolicy.ts'

const { communicationDailyLimit, calendarMutationDailyLimit, anomalyThreshold } =
  workspacePolicySchema.shape
/**
 * Parsing undefined yields the schema's own default, so no second copy of these numbers has to be
 * kept in step.
 */
const defaultLimits = {
  communicationDailyLimit: communicationDailyLimit.parse(undefined),
  calendarMutationDailyLimit: calendarMutationDailyLimit.parse(undefined),
  anomalyThreshold: anomalyThreshold.parse(undefined),
}

/** All that a policy allows and a new workspace does not, in an order of its own. */
export function grantedRights(policy: WorkspacePolicy) {
  const { authorizedRoots, connectorAuthorities, localTools } = policy
  const others = (given: readonly string[], known: readonly string[]) =>
    given.filter((name) => !known.includes(name))
  // Just a higher limit is a right. That holds for the anomaly threshold too: the higher it is,
  // the more failures pass before actions stop.
  const limits = Object.entries(defaultLimits).filter(
    ([name, limit]) => policy[name as keyof typeof defaultLimits] > limit,
  )
  // The limits carry their value, so raising one further changes the digest as well.
  const rights = {
    // The first folder stands for the workspace itself.
    folder: [...authorizedRoots.slice(1), ...localTools.rememberedRoots],
    recipient: policy.allowedRecipients,
    domain: policy.allowedDomains,
    account: others(policy.authorizedAccounts, DefaultAuthorizedAccounts).filter(
      (id) => !id.startsWith('claude-ai:'),
    ),
    capability: others(policy.enabledCapabilities, DefaultEnabledCapabilities),
    write: connectorAuthorities
      .filter((authority) => authority.writeEnabled && !mayWriteByDefault(authority))
      .map(({ connectorId }) => connectorId),
    use: connectorAuthorities.filter(isBrowser).map(({ connectorId }) => connectorId),
    limit: limits.map(([name]) => `${name} ${policy[name as keyof typeof defaultLimits]}`),
    money: policy.financialActionsEnabled ? ['on'] : [],
  }
  // An allowed domain becomes 'domain: example.com'. Sorting keeps the digest the same when the
  // policy's lists are merely reordered; a duplicate stays and does change it.
  return Object.entries(rights)
    .flatMap(([kind, names]) => names.map((name) => `${kind}: ${name}`))
    .sort()
}

/** Names the rights of one workspace without telling them. */
export function rightsDigest(workspaceId: string, policy: WorkspacePolicy) {
  // With the workspace's id in front, equal rights in two workspaces give different digests.
  return sha256Hex(JSON.stringify([workspaceId, ...grantedRights(policy)]))
}

/** The same policy without anything that somebody has allowed in it. Pauses stay. */
export function withoutGrantedRights(policy: WorkspacePolicy): WorkspacePolicy {
  const { authorizedRoots, connectorAuthorities, localTools } = policy
  // Stricter limits of the user survive: were the default 10, a 4 would stay 4 and a 50 become 10.
  const limits = Object.entries(defaultLimits).map(([name, limit]) => [
    name,
    Math.min(policy[name as keyof typeof defaultLimits], limit),
  ])
  // The policy is spread first, so that what follows replaces its members. The default lists are
  // copied, so that a change to the result can't reach them.
  return {
    ...policy,
    ...Object.fromEntries(limits),
    authorizedRoots: authorizedRoots.slice(0, 1),
    authorizedAccounts: [...DefaultAuthorizedAccounts],
    enabledCapabilities: [...DefaultEnabledCapabilities],
    allowedRecipients: [],
    allowedDomains: [],
    financialActionsEnabled: false,
    connectorAuthorities: connectorAuthorities.map((authority) => ({
      ...authority,
      ...(isBrowser(authority) && { enabled: false, readEnabled: false }),
      writeEnabled: authority.writeEnabled && mayWriteByDefault(authority),
    })),
    localTools: { ...localTools, rememberedRoots: [], commandExecutionEnabled: false },
  }
}

type Authority = WorkspacePolicy['connectorAuthorities'][number]

/**
 * Browsing is a right by being enabled at all, without any writing; a disabled entry is none.
 */
const isBrowser = ({ connectorId, enabled }: Authority) =>
  connectorId === 'browser-research' && enabled

/**
 * A connector that the defaults don't list may not write by default, so its writing counts as
 * granted.
 */
const mayWriteByDefault = ({ connectorId }: Authority) =>
  DefaultConnectorAuthorities.some((one) => one.connectorId === connectorId && one.writeEnabled)
