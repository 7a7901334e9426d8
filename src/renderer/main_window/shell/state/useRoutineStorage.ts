import { useEffect } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from './useRefreshed.ts'

/** Whether routines can save their work. */
export function useRoutineStorage() {
  const storage = useRefreshed('routine storage', BridgeClient.routineStorageStatus)
  const { take } = storage
  const revision = storage.value?.revision ?? -1
  useEffect(
    () =>
      BridgeClient.onRoutineStorageChanged((status) => {
        if (status.revision >= revision) take(status)
      }),
    [take, revision],
  )
  return storage
}
