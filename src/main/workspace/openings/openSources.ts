/*
 * Joins the accounts that the connectors have found with the runtime, for as long as this opening
 * lasts. One object makes the calls, under the policy's governor, and another answers which
 * accounts and tools a provider may use. That answer is lent to the conversations and the runtime
 * through their ports, and the connector tools are added last. Connectors and policy must be open
 * before.
 */
import { connectorToolOwner } from '../../../runtime/tools/connectorToolOwner.ts'
import { SourceAccess } from '../../../runtime/tools/SourceAccess.ts'
import { SourceCalls } from '../../../runtime/tools/SourceCalls.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceSources {
  calls: SourceCalls
  access: SourceAccess
}

/** What runs read and change in the user's accounts. Without it they read nothing there. */
export async function openSources(opening: WorkspaceOpening): Promise<WorkspaceSources> {
  const { runtime, conversations } = opening.application
  const { registry, capacity, tools, ports } = runtime
  const { sources, connected: catalog, identities } = opening.require('connectors')
  const { governor } = opening.require('policy')
  const calls = new SourceCalls({ registry, capacity, governor, sources })
  opening.onEnd(governor.watchReads(identities))

  const access = new SourceAccess(catalog)
  const allOf = (providerId: string) =>
    access.resolveAllowedConnectorAccess({ providerId, includeUnaccounted: true })
  conversations.ports.resolveAllowedConnectorAccess = allOf
  ports.allowedSources = async (providerId) => {
    const { allowedConnectorTools, externalAccounts } = await allOf(providerId)
    const accountIds = externalAccounts.map(({ externalAccountId }) => externalAccountId)
    return { tools: allowedConnectorTools, accountIds }
  }
  // Both ports belong to objects that outlive the opening, so left filled they would go on
  // answering from this workspace's catalog.
  opening.onEnd(() => {
    ports.allowedSources = undefined
    conversations.ports.resolveAllowedConnectorAccess = undefined
  })
  opening.onEnd(tools.add(connectorToolOwner({ calls, catalog, registry })))
  return { calls, access }
}
