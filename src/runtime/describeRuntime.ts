/*
 * Describes a provider's runtime for the settings, where signing out and switching accounts are
 * offered only while its health is ready.
 */
import { findProvider } from '../shared/records/aiProviders.ts'
import type { RuntimeDescriptor, RuntimeHealth } from '../shared/records/runtimeStatus.ts'

/** A runtime as the settings show it. */
export function describeRuntime(providerId: string, health: RuntimeHealth): RuntimeDescriptor {
  const isReady = health.code === 'ready'
  // A provider that isn't found is shown under its bare id.
  const provider = findProvider(providerId)
  return {
    schemaVersion: 1,
    providerId,
    runtimeDisplayName: provider?.runtimeName ?? providerId,
    health,
    canChooseExecutable: true,
    canSignOut: isReady,
    canSwitchAccount: isReady,
  }
}
