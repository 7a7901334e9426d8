import type { EventOf } from '../../../../shared/contract/ChannelContract.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { shareSource } from '../helpers/shareSource.ts'

type StateChange = EventOf<'routines.state.changed'>

const rememberedStreams = 16
/** The latest revision that the listeners heard, by stream of a workspace. */
const revisions = new Map<string, number>()

const changes = shareSource<StateChange>(() => {
  const unsubscribe = BridgeClient.onRoutineStateChanged(passOn)
  return () => {
    unsubscribe()
    revisions.clear()
  }
})

/** All screens share one subscription, which leaves out what is repeated or out of date. */
export const subscribeRoutineStateChanges = changes.subscribe

function passOn(change: StateChange) {
  const stream = `${change.workspaceId}:${change.streamId}`
  if (change.revision <= (revisions.get(stream) ?? -1)) return
  revisions.set(stream, change.revision)
  if (revisions.size > rememberedStreams) revisions.delete(revisions.keys().next().value!)
  changes.tell(change)
}
