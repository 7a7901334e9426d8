/*
 * Connects a runtime registry to one OpenAI connection, with settings in a real file. The settings
 * store also keeps the account selections, so the account changes and the test look at the same
 * state. What the account changes report is collected in two lists of provider ids.
 */
import { mkdtemp } from 'node:fs/promises'
import { join } from 'node:path'
import { SettingsStore } from '../../src/main/settings/SettingsStore.ts'
import type { RuntimePorts } from '../../src/runtime/RuntimePorts.ts'
import { AccountChanges } from '../../src/runtime/registry/AccountChanges.ts'
import { RuntimeRegistry } from '../../src/runtime/registry/RuntimeRegistry.ts'
import { type SourcePorts, scopeSources } from '../../src/runtime/registry/scopeSources.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import type { CodexHost } from './CodexHost.ts'

/** The registry over a real runtime and real settings, until the test ends. */
export async function openRegistry(host: CodexHost, ports: RuntimePorts & SourcePorts = {}) {
  // Each call gets a new folder within the host's, so two registries of one host do not share
  // settings.
  const folder = await mkdtemp(join(host.agents.folder, 'settings-'))
  const settings = new SettingsStore(join(folder, 'settings.json'))
  const runtime = host.openRuntime(ports)
  // One runtime object serves as both the set-up and the runtime.
  const connection = {
    providerId: 'openai',
    connectionId: 'openai-codex',
    setup: runtime,
    runtime,
  }
  const completedLate: string[] = []
  const signedIn: string[] = []
  const accounts = new AccountChanges({
    selections: settings,
    completedLate: (providerId) => completedLate.push(providerId),
    signedInElsewhere: (providerId) => signedIn.push(providerId),
  })
  const registry = new RuntimeRegistry({
    connections: [connection],
    accounts,
    defaultProfile: () => defaultRunProfile('openai'),
    // Uses the same ports the runtime was opened with, so both work with the same sources.
    scopeSources: (request) => scopeSources(request, ports),
  })
  return { registry, accounts, connection, runtime, settings, completedLate, signedIn }
}
