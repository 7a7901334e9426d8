/*
 * Asks for a sample answer in a given style and keeps it together with that style, so that it can
 * be compared with the one now being edited. The id of the running request sits in a ref, where
 * `cancel` finds it without a new render. Cancelling stops the local action first and then the
 * request behind the bridge; it also happens when the component goes away.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type {
  CommunicationPreview,
  CommunicationStyle,
} from '../../../../shared/records/communication.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAction } from '../state/useAction.ts'

interface Sample extends CommunicationPreview {
  /** With which it was made. */
  style: CommunicationStyle
}

/** A short answer in a style that need not be saved yet. */
export function useStylePreview() {
  const [sample, setSample] = useState<Sample | null>(null)
  const { run, running, failure, stop } = useAction()
  const id = useRef<string | null>(null)

  const cancel = useCallback(() => {
    stop()
    // When this fails, the sample only comes for nothing.
    if (id.current) BridgeClient.cancelCommunicationPreview(id.current).catch(() => {})
    id.current = null
  }, [stop])
  useEffect(() => cancel, [cancel])

  const generate = (style: CommunicationStyle) =>
    run(
      'generate',
      async (signal) => {
        const own = crypto.randomUUID()
        // Noted before the request goes out, so that it can be cancelled while under way.
        id.current = own
        try {
          const answer = await BridgeClient.previewCommunication({ id: own, preferences: style })
          if (!signal.aborted) setSample({ ...answer, style })
        } finally {
          // A newer request may have put its own id here by now, and that one must stay
          // cancellable.
          if (id.current === own) id.current = null
        }
      },
      (error) => describeBridgeError(error, 'Could not complete this request. Try again.'),
    )

  return { sample, isRunning: running !== null, failure, generate, cancel }
}
