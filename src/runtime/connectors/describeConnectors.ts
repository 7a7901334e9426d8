/*
 * Turns catalog routes into two shapes: the sorted list for the settings, and the status of one
 * connector for a run. Both join a route with what was seen and last used under its connectorKey,
 * so the maps passed in must be filled under the same key. A run's status first asks which tools
 * the switches allow, then groups the route's tool names by capability. A capability counts as
 * available only when one of its names is allowed and it was sighted too.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import type { WorkspacePolicy } from '../../shared/records/actionPolicy.ts'
import type {
  ConnectorCatalogRoute,
  ConnectorStatusEntry,
  ConnectorStatusListEntry,
} from '../../shared/records/connectors.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'
import { type ConnectorUse, connectorKey, type SeenConnectors } from './ConnectorStatusRegistry.ts'
import { classifyTool } from './classifyTool.ts'
import { knownClaudeTools } from './claudeSourceTools.ts'
import { connectorAccountId, resourceOfConnector } from './connectorIds.ts'

/** What is known of the use of connectors, by their keys. */
interface ConnectorUses {
  seen: SeenConnectors
  lastUse: Record<string, ConnectorUse>
}

const nativeConnectors = [
  'gmail',
  'google-calendar',
  'microsoft-mail',
  'microsoft-calendar',
  'visualize',
  'browser-research',
]
/**
 * Places in this list are sort ranks: gmail gets 0 and google-drive 6, and a connector that isn't
 * here gets 7. Google Drive is ranked but stays out of nativeConnectors, so its nativeIntegration
 * is false.
 */
const order = [...nativeConnectors, 'google-drive']
const mostEntries = 200

/** The connectors as the settings list them: each with its switches. */
export function listConnectors(
  routes: readonly ConnectorCatalogRoute[],
  { connectorAuthorities }: Pick<WorkspacePolicy, 'connectorAuthorities'>,
  { seen, lastUse }: ConnectorUses,
) {
  // Connectors of equal rank, such as all unlisted ones, are told apart by displayName alone. The
  // cut to mostEntries comes after the sort, so the unlisted ones at the end fall away first.
  const rank = ({ connectorId }: ConnectorStatusListEntry) =>
    order.includes(connectorId) ? order.indexOf(connectorId) : order.length
  return routes
    .map((route): ConnectorStatusListEntry => {
      const { connectorId, runtimeProviderId, displayName, kind } = route
      // Switches are found by connectorId alone, so two providers' routes for the same connector
      // share them. Without an entry in the policy all three switches are off.
      const authority = connectorAuthorities.find((each) => each.connectorId === connectorId)
      const key = connectorKey(route)
      return {
        connectorId,
        displayName,
        kind,
        runtimeProviderId,
        runtimeDisplayName: route.runtimeDisplayName,
        sourceDisplayName: route.sourceDisplayName,
        connectionState: route.connectionState,
        connectionCheckedAt: route.checkedAt,
        enabled: authority?.enabled ?? false,
        readEnabled: authority?.readEnabled ?? false,
        writeEnabled: authority?.writeEnabled ?? false,
        nativeIntegration: nativeConnectors.includes(connectorId),
        discoveredToolCount: route.observedToolNames.length,
        availableInSession: seen.has(key),
        lastSuccessfullyUsedAt: lastUse[key]?.lastSuccessfullyUsedAt ?? null,
        externalAccountId: connectorAccountId(connectorId, runtimeProviderId) ?? null,
        resource: resourceOfConnector(connectorId) ?? null,
        identityRevisionHash: route.identityRevisionHash,
        accountAddress: route.accountAddress,
      }
    })
    .sort((a, b) => rank(a) - rank(b) || compareTexts(a.displayName, b.displayName))
    .slice(0, mostEntries)
}

type Switches = Pick<ConnectorStatusListEntry, 'enabled' | 'readEnabled' | 'writeEnabled'>

/** The tools that the switches of a connector leave to runs: those that change something only with Write. */
export function allowedTools(route: ConnectorCatalogRoute, switches: Switches) {
  const { enabled, readEnabled, writeEnabled } = switches
  // Write builds on Read: with Write on but Read off the connector gets no tools at all.
  if (!enabled || !readEnabled) return []
  const { connectorId, runtimeProviderId, allowedToolPatterns } = route
  const names = toolNames(route)
  // Until a run has seen its tools; a pattern alone allows no call.
  if (names.length === 0) return allowedToolPatterns
  const hasFullBrowser =
    writeEnabled && connectorId === 'browser-research' && runtimeProviderId === 'anthropic'
  // With Write on each name passes, even one that classifyTool doesn't know. With Write off such a
  // name drops out, because its access is undefined and not 'read'.
  return [
    ...names.filter(
      (name) => writeEnabled || classifyTool(runtimeProviderId, name)?.access === 'read',
    ),
    ...(hasFullBrowser ? ['mcp__claude-in-chrome__*'] : []),
  ]
}

function toolNames({ connectorId, runtimeProviderId, observedToolNames }: ConnectorCatalogRoute) {
  const known = runtimeProviderId === 'anthropic' ? knownClaudeTools(connectorId) : []
  // The Set drops a name that is both known and observed, and keeps its first place, so the known
  // names lead.
  return [...new Set([...known, ...observedToolNames])]
}

/** How a connector stands for a run, with what the user's choices keep from it. */
export function describeStatus(
  route: ConnectorCatalogRoute,
  switches: Switches & { isExcluded: boolean },
  { seen, lastUse }: ConnectorUses,
): ConnectorStatusEntry {
  const { connectorId, displayName, runtimeProviderId, connectionState } = route
  const key = connectorKey(route)
  const seenHere = seen.get(key)
  // An excluded account empties the allowed tools but not the capabilities: they are still listed,
  // each as unavailable.
  const allowed = switches.isExcluded ? [] : allowedTools(route, switches)
  const byCapability = new Map<string, string[]>()
  for (const name of toolNames(route)) {
    const operation = classifyTool(runtimeProviderId, name)
    // A tool that reads mail and meetings counts for mail.
    if (operation?.connectorId !== connectorId) continue
    const others = byCapability.get(operation.capability) ?? []
    byCapability.set(operation.capability, [...others, name])
  }
  // Capabilities stand in the order in which their first tool name came up, and those past the
  // limit also don't count for availableInSession below.
  const capabilities = [...byCapability].slice(0, mostCapabilities).map(([capability, names]) => {
    const sighting = seenHere?.get(capability)
    // Entries of allowed may be patterns as well as plain names, so they are matched and not
    // compared.
    const isAllowed = names.some((name) => allowed.some((tool) => matchesToolPattern(tool, name)))
    // The observed names are cut to the last 50 before they are sorted. Sorting first would drop
    // names by the alphabet: of 60 names, the first 10 in the route's order go.
    return {
      capability,
      availableInSession: isAllowed && sighting !== undefined,
      observedToolNames: names
        .filter((name) => route.observedToolNames.includes(name))
        .slice(-mostToolNames)
        .sort(compareTexts),
      observedInputFields: [...(sighting?.inputFields ?? [])].sort(compareTexts),
      lastObservedAt: sighting?.lastObservedAt ?? null,
      lastSuccessfullyUsedAt: lastUse[key]?.capabilities[capability] ?? null,
    }
  })
  // Exclusion wins over the switches in withheldBy, and any other empty list of allowed tools
  // reads as 'switch'.
  return {
    connectorId,
    displayName,
    runtimeProviderId,
    connectionState,
    capabilities,
    runtimeDisplayName: route.runtimeDisplayName,
    sourceDisplayName: route.sourceDisplayName,
    detectedByRuntime:
      seenHere !== undefined ||
      connectionState === 'connected' ||
      connectionState === 'authentication-required',
    connectionCheckedAt: route.checkedAt,
    connectionDetail: route.detail,
    withheldBy: switches.isExcluded ? 'account' : allowed.length === 0 ? 'switch' : null,
    availableInSession: capabilities.some(({ availableInSession }) => availableInSession),
    lastObservedAt:
      latestTimestamp(...capabilities.map(({ lastObservedAt }) => lastObservedAt)) ?? null,
    lastSuccessfullyUsedAt: lastUse[key]?.lastSuccessfullyUsedAt ?? null,
  }
}

const mostCapabilities = 50
const mostToolNames = 50
