/*
 * Builds what a workspace knows of connectors and accounts: a catalog that lists them per AI
 * provider, a discovery of account identities on top of it, and a status registry, joined in one
 * object that the governor can ask. Catalog and registry share one folder per device. An account
 * change at a provider makes the cached knowledge be forgotten, and changes found by the catalog
 * or the discovery are announced to the window until the workspace ends.
 */
import { join } from 'node:path'
import { CodexSourceCatalog } from '../../../runtime/codex/sources/CodexSourceCatalog.ts'
import { AccountIdentityDiscovery } from '../../../runtime/connectors/accounts/AccountIdentityDiscovery.ts'
import { ExternalAccounts } from '../../../runtime/connectors/accounts/ExternalAccounts.ts'
import { ConnectedSources } from '../../../runtime/connectors/ConnectedSources.ts'
import { ConnectorCatalog } from '../../../runtime/connectors/ConnectorCatalog.ts'
import { ConnectorStatusRegistry } from '../../../runtime/connectors/ConnectorStatusRegistry.ts'
import { claudeSources } from '../../../runtime/connectors/claudeSourceTools.ts'
import { listClaudeConnectors } from '../../../runtime/connectors/listClaudeConnectors.ts'
import type { ReadWatcher } from '../../../runtime/policy/connectorPorts.ts'
import type { ProviderSources } from '../../../runtime/tools/sourcePorts.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { removeUnfinishedWrites } from '../../../shared/node/storage/unfinishedWrites.ts'
import { defaultRunProfile } from '../../../shared/records/runProfiles.ts'
import { announceAccessChange } from '../../channels/policyChannels.ts'
import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

const dayMs = 24 * 60 * 60_000

export interface WorkspaceConnectors {
  /** What the user's connectors and accounts are, and what the governor asks of them. */
  connected: ConnectedSources
  /** Finds out whose accounts they are. */
  identities: ReadWatcher
  /** By AI provider. */
  sources: Partial<Record<string, ProviderSources>>
}

/** The accounts and tools that AI runs reach. Without it they reach none. */
export async function openConnectors(opening: WorkspaceOpening): Promise<WorkspaceConnectors> {
  const { folder, signal, application } = opening
  const { runtime, settings, deviceKey, userData, sendToWindow } = application
  const { workspaceId } = opening.manifest
  // The device key is part of the path, so two computers that share a workspace folder don't write
  // over each other's connector state.
  const ownFolder = join(folder, productFolder, 'connectors', deviceKey)
  // It is this computer's alone, and nobody writes there yet.
  await removeUnfinishedWrites(ownFolder)
  const changed = () => {
    // Listing and discovery go on in the background and can end after the workspace has; then
    // nothing is announced.
    if (!signal.aborted) announceAccessChange(sendToWindow)
  }

  const { claudeProgram: program, codex, registry: runs, capacity, notices } = runtime
  const codexSources = new CodexSourceCatalog({
    connect: () => codex.connect(),
    browser: runtime.codexBrowser,
    workspacePath: folder,
    // The catalog is declared further down. This works because the callback runs later, and it
    // must not be called while CodexSourceCatalog is being constructed.
    accountsChanged: () => catalog.refresh('openai'),
  })
  const catalog: ConnectorCatalog = new ConnectorCatalog({
    folder: ownFolder,
    providers: {
      anthropic: () =>
        listClaudeConnectors({ program, folder: join(userData('runtimes'), 'claude') }),
      openai: () => codexSources.listConnectors(),
    },
    changed,
  })
  const identities = new AccountIdentityDiscovery({
    registry: runs,
    capacity,
    catalog,
    workspaceId,
    workspacePath: folder,
    signal,
    changed,
    profile: defaultRunProfile('anthropic'),
  })
  const registry = new ConnectorStatusRegistry(ownFolder)
  // Not awaited: opening doesn't wait for the clean-up, and a failure doesn't stop it. It runs
  // once now and then every 24 hours.
  const removeOld = () => inBackground(registry.removeOldReceipts(), 'storage.failed')
  removeOld()
  // The application may run for months, and each hour brings a dozen.
  const daily = setInterval(removeOld, dayMs).unref()
  opening.onEnd(() => clearInterval(daily))
  const connected = new ConnectedSources({
    catalog,
    identities,
    registry,
    accounts: new ExternalAccounts({ workspaceId, settings }),
    // Asked for at the time of the call, not while opening, so the 'policy' part needn't be there
    // yet when this object is made.
    readPolicy: () => opening.require('policy').authority.readPolicy(),
  })
  opening.onEnd(
    notices.on('accountChanged', (providerId) => {
      // Identities are dropped whichever provider changed, but the Codex sources only for
      // 'openai'. Both go before the catalog is told to forget, so what follows from that doesn't
      // meet the old account's answers.
      identities.forget()
      if (providerId === 'openai') codexSources.forget()
      inBackground(catalog.forget(providerId), 'connector.failed')
    }),
  )
  return { connected, identities, sources: { anthropic: claudeSources, openai: codexSources } }
}
