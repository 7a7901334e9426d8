/*
 * Polls the state of a provider's browser sign-in and turns it into a text and the actions now
 * possible. Opening, copying and cancelling go out with the session id last heard, and their
 * answers replace the polled state. A counter of actions keeps a poll asked before an action from
 * overwriting what the action brought.
 */
import { useEffect, useRef, useState } from 'react'
import type { BrowserSessionState } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAction } from '../../state/useAction.ts'

/**
 * Milliseconds between the end of one poll and the start of the next.
 */
const pause = 750
const failureText = 'Unable to check sign-in. Try the browser link or cancel and retry.'

/** Follows a sign-in in the browser, and acts on it. */
export function useBrowserSignIn(providerId: string) {
  const [session, setSession] = useState<BrowserSessionState | null>(null)
  const [isCopied, setCopied] = useState(false)
  const { run, running, failure, setFailure, stop } = useAction<'open' | 'copy' | 'cancel'>()
  /** What was asked before an action is an old answer. */
  const actions = useRef(0)

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isShown = true
    const poll = async () => {
      const before = actions.current
      // A poll asked at count 0 is dropped if an action has raised the count to 1 by the time it
      // answers.
      const isWanted = () => isShown && actions.current === before
      try {
        const state = await BridgeClient.runtimeAuthentication(providerId)
        if (isWanted()) {
          setSession(state)
          // A good answer also clears the failure of an earlier poll or action.
          setFailure(null)
        }
      } catch {
        if (isWanted()) setFailure(failureText)
      }
      // Set only after the answer, so polls never overlap, and after a failure too, so polling
      // goes on. The check is needed because an unmount during the wait finds no timer to clear.
      if (isShown) timer = setTimeout(poll, pause)
    }
    void poll()
    return () => {
      isShown = false
      clearTimeout(timer)
    }
  }, [providerId, setFailure])

  const control = (action: 'open' | 'copy' | 'cancel') => {
    const { sessionId } = session ?? {}
    // Before the first answer, or without a session, there is nothing to act on.
    if (!sessionId) return
    // Cancelling doesn't wait for an open or copy that still runs.
    if (action === 'cancel') stop()
    void run(
      action,
      async (signal) => {
        // Raised before the request goes out, so polls already under way count as old.
        actions.current++
        const state = await BridgeClient.controlRuntimeAuthentication(providerId, sessionId, action)
        if (signal.aborted) return
        setSession(state)
        setCopied(action === 'copy')
      },
      () => failureText,
    )
  }

  return {
    text: failure ?? describe(session),
    canOpen: session?.canOpen ?? false,
    canCancel: Boolean(session?.sessionId),
    isBusy: running !== null,
    isCopied,
    open: () => control('open'),
    copy: () => control('copy'),
    cancel: () => control('cancel'),
  }
}

/**
 * The order matters: an unavailable browser is told first, even if the page can be opened. No
 * session and the phase 'idle' both read as 'Checking sign-in…'.
 */
function describe(session: BrowserSessionState | null) {
  if (session?.phase === 'browser-unavailable')
    return 'The browser could not open. Copy the sign-in link and open it in your browser.'
  if (session?.canOpen)
    return 'Complete sign-in in your browser. This window updates automatically.'
  return session && session.phase !== 'idle' ? 'Preparing your sign-in page…' : 'Checking sign-in…'
}
