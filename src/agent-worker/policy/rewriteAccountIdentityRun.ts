/*
 * Replaces the tools, read plan and prompt of an account identity request when all its connectors
 * are Microsoft ones and the lookup tool is allowed. A request that does not qualify is returned
 * unchanged.
 */
import type { RunRequest } from '../../shared/records/runRequests.ts'

const whoAmI = 'mcp__claude_ai_Microsoft_365__get_me'
const microsoftConnectors = ['microsoft-mail', 'microsoft-calendar']

/** One lookup tells whose the mail and the calendar of a Microsoft account are: plan just that. */
export function rewriteAccountIdentityRun(request: RunRequest): RunRequest {
  const { mode, identityConnectorIds = [], allowedConnectorTools = [] } = request
  // The empty list needs its own test, since every() is true for an empty array and would let the
  // request through.
  if (
    mode !== 'account-identity' ||
    identityConnectorIds.length === 0 ||
    !identityConnectorIds.every((id) => microsoftConnectors.includes(id)) ||
    !allowedConnectorTools.includes(whoAmI)
  ) {
    return request
  }
  // A copy, so the caller's request keeps its values. With one entry in the plan, nextPlannedRead
  // lets the lookup pass once and refuses a second one.
  return {
    ...request,
    allowedConnectorTools: [whoAmI],
    connectorDiscoveryEnabled: true,
    connectorReadPlan: [{ toolName: whoAmI, input: {} }],
    prompt: [
      `Perform exactly one product-planned account metadata read using ToolSearch if needed. Tool: ${whoAmI}`,
      'Arguments: {}',
      'Use a real tool call. This single lookup identifies the Microsoft account shared by mail and calendar. The application captures the response. After the call, return only Done, without account details.',
    ].join('\n'),
  }
}
