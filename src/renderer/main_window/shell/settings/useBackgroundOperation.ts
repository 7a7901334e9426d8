/*
 * Holds the state of background operation for the settings, from a first request, from change
 * events and from the answers to the user's own actions. They all go through `take`, which decides
 * whether the news is newer than what is held. The actions share one useAction, and so one busy
 * state and one error.
 */
import { useCallback, useEffect, useState } from 'react'
import type { BackgroundOperationState } from '../../../../shared/records/backgroundOperation.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAction } from '../state/useAction.ts'

export function useBackgroundOperation() {
  const [state, setState] = useState<BackgroundOperationState | null>(null)
  const { run, running, failure, setFailure } = useAction()
  /** The choice that is being saved, shown before it holds. */
  const [pending, setPending] = useState<boolean | null>(null)

  const take = useCallback((next: BackgroundOperationState) => {
    // Answers and events can overtake each other: with revision 5 held, a late 4 is dropped, while
    // another 5 is taken.
    setState((held) => (held && held.revision > next.revision ? held : next))
  }, [])

  useEffect(() => {
    BridgeClient.backgroundOperation().then(take, () =>
      setFailure('Background settings couldn’t be loaded.'),
    )
    return BridgeClient.onBackgroundOperationChanged(take)
  }, [take, setFailure])

  return {
    state,
    busy: running !== null,
    error: failure,
    startsAtLogin: pending ?? state?.preferences.startAtLogin ?? false,
    setStartAtLogin: async (startAtLogin: boolean) => {
      setPending(startAtLogin)
      await run(
        'save',
        async () => take(await BridgeClient.updateBackgroundOperation({ startAtLogin })),
        () => 'Background settings couldn’t be saved. Try again.',
      )
      // From here startsAtLogin is read from the held state again, which `take` has already
      // updated if the save went through.
      setPending(null)
    },
    checkAgain: () =>
      run(
        'check',
        async () => take(await BridgeClient.backgroundOperation()),
        () => 'Background settings couldn’t be checked. Try again.',
      ),
    openLoginSettings: () =>
      run(
        'open',
        BridgeClient.openLoginSettings,
        () => 'System login settings couldn’t be opened.',
      ),
  }
}
