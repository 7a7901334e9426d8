/*
 * Adds two bridge subscriptions to `useRefreshed`, each of which calls its `changed`.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useRefreshed } from '../state/useRefreshed.ts'

/** As `useRefreshed`, and again whenever the journey or the memory has changed. */
export function useSetupRefreshed<Value>(
  name: string | null,
  read: (signal: AbortSignal) => Promise<Value>,
) {
  const reading = useRefreshed(name, read, { stateIntervalMs: 500 })
  const { changed } = reading
  const isRead = name !== null
  useEffect(() => {
    // A null name means that nothing is read, so there is nothing to follow.
    if (!isRead) return
    // Each subscription returns the function that ends it, which the cleanup calls.
    const ends = [BridgeClient.onSetupChanged(changed), BridgeClient.onWorkspaceEvent(changed)]
    return () => {
      for (const end of ends) end()
    }
  }, [isRead, changed])
  return reading
}
