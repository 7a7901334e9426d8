import { create } from 'zustand'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'

/** What was last heard of each AI runtime, by the id of its provider. */
export const useRuntimeStatusStore = create<Readonly<Record<string, RuntimeDescriptor>>>()(
  () => ({}),
)

/** Without an id, each of these means the selected provider. */
export const inspectRuntime = keepingStatus(BridgeClient.runtimeSetup)
export const signInToRuntime = keepingStatus(BridgeClient.authenticateRuntime)
export const signOutOfRuntime = keepingStatus(BridgeClient.signOutRuntime)

/** Lets the user choose the program, and fails with the reason when the chosen one can't be used. */
export async function chooseRuntimeProgram(providerId: string) {
  const { path, health } = await BridgeClient.chooseRuntimeExecutable(providerId)
  const isUsable = health.code === 'ready' || health.code === 'unauthenticated'
  if (path !== null && !isUsable) throw new Error(health.message)
  return inspectRuntime(providerId)
}

export const isHealthy = (status: RuntimeDescriptor) => status.health.status === 'healthy'

function keepingStatus(ask: (providerId?: string) => Promise<RuntimeDescriptor>) {
  return async (providerId?: string) => {
    const status = await ask(providerId)
    useRuntimeStatusStore.setState({ [status.providerId]: status })
    return status
  }
}
