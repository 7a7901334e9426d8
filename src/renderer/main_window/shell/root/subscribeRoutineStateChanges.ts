import type { EventOf } from '../../../../shared/contract/ChannelContract.ts'
import { BridgeClient } from '../client/BridgeClient.ts'

type Listener = (change: EventOf<'routines.state.changed'>) => void

const rememberedStreams = 16
const listeners = new Set<Listener>()
/** The latest revision that the listeners heard, by stream of a workspace. */
const revisions = new Map<string, number>()
let unsubscribe: (() => void) | undefined

/** All screens share one subscription, which leaves out what is repeated or out of date. */
export function subscribeRoutineStateChanges(listener: Listener) {
  // Each subscription ends on its own, also when one function listens twice.
  const own: Listener = (change) => listener(change)
  listeners.add(own)
  unsubscribe ??= BridgeClient.onRoutineStateChanged(passOn)
  return () => {
    if (!listeners.delete(own) || listeners.size > 0) return
    unsubscribe?.()
    unsubscribe = undefined
    revisions.clear()
  }
}

const passOn: Listener = (change) => {
  const stream = `${change.workspaceId}:${change.streamId}`
  if (change.revision <= (revisions.get(stream) ?? -1)) return
  revisions.set(stream, change.revision)
  if (revisions.size > rememberedStreams) revisions.delete(revisions.keys().next().value!)
  for (const listener of [...listeners]) listener(change)
}
