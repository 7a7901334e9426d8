import { create } from 'zustand'
import type { RuntimeDescriptor } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'

/** What was last heard of each AI runtime, by the id of its provider. */
export const useRuntimeStatusStore = create<Readonly<Record<string, RuntimeDescriptor>>>()(
  () => ({}),
)

/** Without an id, each of these means the selected provider. */
export const inspectRuntime = async (providerId?: string) => {
  const question = ++questions
  return keep(await BridgeClient.runtimeSetup(providerId), question)
}
export const signInToRuntime = async (providerId?: string) =>
  keep(await BridgeClient.authenticateRuntime(providerId), ++questions)
export const signOutOfRuntime = async (providerId?: string) =>
  keep(await BridgeClient.signOutRuntime(providerId), ++questions)

/** Lets the user choose the program, and fails with the reason when the chosen one can't be used. */
export async function chooseRuntimeProgram(providerId: string) {
  const { path, health } = await BridgeClient.chooseRuntimeExecutable(providerId)
  const isUsable = health.code === 'ready' || health.code === 'unauthenticated'
  if (path !== null && !isUsable) throw new Error(health.message)
  return inspectRuntime(providerId)
}

export const isHealthy = (status: RuntimeDescriptor) => status.health.status === 'healthy'

/** Counts what was asked, and each change of an account when it has come about. */
let questions = 0
/** By provider, the question whose answer is kept. */
const answered = new Map<string, number>()

/** A late answer must not take the place of a newer one. */
function keep(status: RuntimeDescriptor, question: number) {
  const { providerId } = status
  if (question > (answered.get(providerId) ?? 0)) {
    answered.set(providerId, question)
    useRuntimeStatusStore.setState({ [providerId]: status })
  }
  return status
}
