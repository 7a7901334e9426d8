/*
 * Reads the chosen sources and, in the same pass, brings the shared journey up to date.
 */
import { BridgeClient } from '../client/BridgeClient.ts'
import { setSetupJourney } from '../state/setupJourney.ts'
import { useSetupRefreshed } from './useSetupRefreshed.ts'

/** What the user has chosen to learn from, followed together with the journey. */
export function useSetupSources() {
  const { value, failure, take } = useSetupRefreshed('setup-sources', readSources)
  return { sources: value ?? [], failure, take }
}

async function readSources(signal: AbortSignal) {
  const readJourney = async () => {
    const journey = await BridgeClient.setupState()
    if (!signal.aborted) setSetupJourney(journey)
  }
  // Both requests run side by side, and a failure of either fails the whole read. The journey
  // reaches the shared state by itself; only the sources are returned.
  const [sources] = await Promise.all([BridgeClient.setupSources(), readJourney()])
  return sources
}
