import { useCallback, useEffect, useState } from 'react'
import type { BackgroundOperationState } from '../../../../shared/records/backgroundOperation.ts'
import { BridgeClient } from '../client/BridgeClient.ts'

export function useBackgroundOperation() {
  const [state, setState] = useState<BackgroundOperationState | null>(null)
  const [busy, setBusy] = useState(false)
  /** The choice that is being saved, shown before it holds. */
  const [pending, setPending] = useState<boolean | null>(null)
  const [error, setError] = useState<string | null>(null)

  const take = useCallback((next: BackgroundOperationState) => {
    setState((held) => (held && held.revision > next.revision ? held : next))
  }, [])

  useEffect(() => {
    BridgeClient.backgroundOperation().then(take, () =>
      setError('Background settings couldn’t be loaded.'),
    )
    return window.tav.onBackgroundOperationChanged(take)
  }, [take])

  const ask = async (request: () => Promise<BackgroundOperationState>, failure: string) => {
    setBusy(true)
    setError(null)
    await request().then(take, () => setError(failure))
    setPending(null)
    setBusy(false)
  }

  return {
    state,
    busy,
    error,
    startsAtLogin: pending ?? state?.preferences.startAtLogin ?? false,
    setStartAtLogin: (startAtLogin: boolean) => {
      setPending(startAtLogin)
      return ask(
        () => BridgeClient.updateBackgroundOperation({ startAtLogin }),
        'Background settings couldn’t be saved. Try again.',
      )
    },
    checkAgain: () =>
      ask(BridgeClient.backgroundOperation, 'Background settings couldn’t be checked. Try again.'),
    openLoginSettings: () =>
      BridgeClient.openLoginSettings().catch(() =>
        setError('System login settings couldn’t be opened.'),
      ),
  }
}
