/*
 * Offers a model three tools: one to look through the source tools that a run can use, one to call
 * such a tool, and one to ask how the connectors stand. Listing and calling go through the source
 * calls, after the shared schemas have parsed the model's input; the status comes from the catalog
 * and ignores the input. The run is taken from the call's context. The functions below the owner
 * only shape what the model is to read.
 */
import type * as z from 'zod'
import { compareTexts } from '../../shared/compareTexts.ts'
import type { ConnectorStatusEntry } from '../../shared/records/connectors.ts'
import { ConnectorToolArguments } from '../../shared/records/productTools.ts'
import type { ToolCallContext } from '../RuntimePorts.ts'
import type { RuntimeRegistry } from '../registry/RuntimeRegistry.ts'
import type { SourceCalls } from './SourceCalls.ts'
import type { SourceCatalog, SourceToolDefinition } from './sourcePorts.ts'
import type { ToolOwner } from './ToolDispatcher.ts'

interface Needs {
  calls: SourceCalls
  catalog: SourceCatalog
  registry: Pick<RuntimeRegistry, 'requireActive'>
}

/** The tools by which a model finds and reads the user's sources. */
export function connectorToolOwner({ calls, catalog, registry }: Needs): ToolOwner {
  const given = ConnectorToolArguments
  const tools = {
    async connector_tool_list(input: unknown, { runId }: ToolCallContext) {
      const wanted = given.connector_tool_list.parse(input)
      return connectorToolListOutput(await calls.runSourceTools(runId), wanted)
    },
    async connector_tool_call(input: unknown, { runId, mode }: ToolCallContext) {
      const call = given.connector_tool_call.parse(input)
      return calls.executeConnectorToolCall({ runId, mode, ...call })
    },
    async connector_status(_: unknown, { runId }: ToolCallContext) {
      // The run's effective provider decides both which inventory is refreshed and which statuses
      // are kept: a connector seen through another provider is left out of the answer.
      const { providerId } = registry.requireActive(runId).runConfiguration.effective
      // Has to come before the listing, or a connector added since would be missing from it.
      // Unforced, so calls in quick succession don't ask the provider each time.
      await catalog.refreshConnectorInventory({ providerId })
      const statuses = await catalog.listStatuses(runId)
      const connectors = statuses
        .filter(({ runtimeProviderId }) => runtimeProviderId === providerId)
        .map(describeStatus)
      return { connectors }
    },
  }
  return {
    names: Object.keys(tools),
    // The cast holds as long as callers pass only the names given above, as ToolDispatcher does.
    // Another name would find no function and fail with a TypeError.
    execute: (name, input, context) => tools[name as keyof typeof tools](input, context),
  }
}

/** All connectors at first, and the schemas of some tools when the model has chosen. */
function connectorToolListOutput(
  tools: readonly SourceToolDefinition[],
  { connectorId, query, offset, limit }: z.infer<typeof ConnectorToolArguments.connector_tool_list>,
) {
  // Without a connector or query, offset and limit are ignored and no schemas are sent, only one
  // entry for each connector.
  if (!connectorId && !query) {
    const ids = [...new Set(tools.map((tool) => tool.connectorId))].sort()
    return {
      connectors: ids.map((id) => {
        const own = tools.filter((tool) => tool.connectorId === id)
        const providers = [...new Set(own.map(({ runtimeProviderId }) => runtimeProviderId))]
        // A connector with two tools from one provider and one from another gets two providers and
        // a toolCount of 3.
        return { connectorId: id, providers, toolCount: own.length }
      }),
      guidance: 'Pass a connectorId or query to inspect a bounded page of tool schemas.',
    }
  }
  // Without a query every tool passes the text filter, so a connectorId alone lists all tools of
  // that connector.
  const words = (query ?? '').toLowerCase()
  // The query is matched as one phrase, ignoring case, and not word by word. Sorting by name keeps
  // the pages in a steady order from call to call.
  const found = tools
    .filter((tool) => !connectorId || tool.connectorId === connectorId)
    .filter(({ name, description }) => `${name} ${description}`.toLowerCase().includes(words))
    .sort((a, b) => compareTexts(a.name, b.name))
  // With 25 found and a limit of 10, offset 10 gives nextOffset 20, and offset 20 gives the last
  // five with null. An offset past the end gives an empty page, still with the total.
  const end = offset + limit
  const hasMore = end < found.length
  return {
    tools: found.slice(offset, end),
    total: found.length,
    nextOffset: hasMore ? end : null,
    hasMore,
  }
}

function describeStatus(status: ConnectorStatusEntry) {
  const { connectorId, displayName, connectionState, lastSuccessfullyUsedAt } = status
  return {
    connectorId,
    displayName,
    source: status.sourceDisplayName,
    connectionState,
    detectedFromSource: status.detectedByRuntime,
    availableToSession: status.availableInSession,
    lastSuccessfullyUsedAt,
    capabilities: status.capabilities.map((capability) => ({
      capability: capability.capability,
      availableToSession: capability.availableInSession,
      lastSuccessfullyUsedAt: capability.lastSuccessfullyUsedAt,
    })),
    guidance: connectorStatusGuidance(status),
  }
}

/**
 * The first match wins, so the order matters: what the user has withheld is named before a missing
 * sign-in or a connector that was not detected.
 */
function connectorStatusGuidance(status: ConnectorStatusEntry) {
  if (status.withheldBy === 'account') {
    return 'The user has excluded this account from Tavrin. It can be included again in Settings, Tools & connectors.'
  }
  if (status.withheldBy === 'switch') {
    return 'Reading is switched off for this connector. The user can allow it in Settings, Tools & connectors.'
  }
  if (status.connectionState === 'authentication-required') {
    return 'Configured in the source runtime but authentication is required.'
  }
  if (!status.detectedByRuntime) {
    return 'This connector was not detected from the provider runtime.'
  }
  return status.availableInSession
    ? 'Connected and available in this run.'
    : 'Connected in the source runtime. Use connector_tool_list to discover source operations before concluding it is unavailable.'
}
