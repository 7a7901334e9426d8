import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunCommunication } from '../../shared/records/communication.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'
import type { ConfiguredRun } from './RuntimeRegistry.ts'

/** What the user lets runs read and know. Without a port there is nothing of it. */
export interface SourcePorts {
  allowedSources?(providerId: string): Promise<AllowedSources>
  /** How the user of a workspace wants to be spoken to. */
  communication?(workspacePath: string): Promise<RunCommunication>
}

interface AllowedSources {
  /** Names, or beginnings of names that end in `*`. */
  tools: string[]
  /** Of external accounts. */
  accountIds: string[]
}

/** Leaves a run only the sources that its provider has and the user allows. */
export async function scopeSources(given: ConfiguredRun, ports: SourcePorts) {
  const { mode = 'interactive', workspacePath, runConfiguration } = given
  const communication = mode === 'interactive' && (await ports.communication?.(workspacePath))
  const request = communication ? { ...given, communication } : given
  // Many small judgments ask for none, and needn't wait for the user's rules.
  if (!asksForSources(request)) return request
  const allowed = await ports.allowedSources?.(runConfiguration.effective.providerId)
  return narrowRunToProviderTools(request, allowed ?? { tools: [], accountIds: [] })
}

function asksForSources(request: ConfiguredRun) {
  const { allowedConnectorTools, externalAccounts, connectorReadPlan } = request
  return [allowedConnectorTools, externalAccounts, connectorReadPlan].some((list) => list?.length)
}

function narrowRunToProviderTools(
  request: ConfiguredRun,
  { tools, accountIds }: AllowedSources,
): ConfiguredRun {
  const { allowedConnectorTools: asked = [], connectorReadPlan = [], externalAccounts } = request
  const allowed = new Set(asked.flatMap((name) => tools.flatMap((tool) => narrower(name, tool))))
  for (const { toolName } of connectorReadPlan) {
    if ([...allowed].some((pattern) => matchesToolPattern(pattern, toolName))) continue
    throw new ProductError(
      'policy-blocked',
      'This source is not available through the selected AI provider. Check Tools & Connectors or choose the provider that owns this connection.',
    )
  }
  return {
    ...request,
    allowedConnectorTools: isIsolated(request) ? [...allowed] : withoutCovered([...allowed]),
    externalAccounts: externalAccounts?.filter(({ externalAccountId }) =>
      accountIds.includes(externalAccountId),
    ),
  }
}

/** Work over chosen sources takes each name literally. */
function isIsolated({ mode = 'interactive' }: ConfiguredRun) {
  return mode !== 'interactive' && mode !== 'routine'
}

/** A request has no room for hundreds of names that a pattern says as well. */
function withoutCovered(tools: string[]) {
  return tools.filter(
    (tool) => !tools.some((other) => other !== tool && matchesToolPattern(other, tool)),
  )
}

/** What two patterns have in common: one of them, or nothing. */
function narrower(asked: string, allowed: string) {
  if (matchesToolPattern(allowed, asked)) return [asked]
  return matchesToolPattern(asked, allowed) ? [allowed] : []
}
