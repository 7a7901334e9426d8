/*
 * Joins the status that is asked for with those the bridge pushes, so that a change can show
 * without waiting for the next read.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'

/** Whether routines can save their work. */
export function useRoutineStorage(isWanted = true) {
  const name = isWanted ? 'routine storage' : null
  const storage = useRefreshed(name, BridgeClient.routineStorageStatus, { stateIntervalMs: 5000 })
  const { take } = storage
  const revision = storage.value?.revision ?? -1
  useEffect(
    () =>
      BridgeClient.onRoutineStorageChanged((status) => {
        // A push with an older revision is dropped; while nothing is held the bound is -1, so that
        // revision 0 passes too.
        if (status.revision >= revision) take(status)
      }),
    [take, revision],
  )
  return storage
}
