import { AiProviders } from '../shared/records/aiProviders.ts'
import type { RuntimeDescriptor, RuntimeHealth } from '../shared/records/runtimeStatus.ts'

/** A runtime as the settings show it. */
export function describeRuntime(providerId: string, health: RuntimeHealth): RuntimeDescriptor {
  const isReady = health.code === 'ready'
  const provider = AiProviders.find(({ id }) => id === providerId)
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
