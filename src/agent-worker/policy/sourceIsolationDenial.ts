import type { RunRequest } from '../../shared/records/runRequests.ts'

/** Names the run's own tools, or a model that was refused another one looks for a lost sign-in. */
export function sourceIsolationDenial({
  allowedConnectorTools = [],
  externalAccounts = [],
}: Pick<RunRequest, 'allowedConnectorTools' | 'externalAccounts'>) {
  return `daily-briefing-source-isolation: This tool is outside the current source scope. Use only these product-selected tools: ${JSON.stringify(allowedConnectorTools)}. Account routing: ${JSON.stringify(externalAccounts)}. Discover the selected tools with ToolSearch and continue with them. This denial does not mean the selected account needs reconnection.`
}
