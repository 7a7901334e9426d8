import { useEffect, useState } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'

const shownFor = 2000

/** Copies a text, and says for a moment that it is done. */
export function useCopying(text: string) {
  const [state, setState] = useState<'idle' | 'copying' | 'copied' | 'failed'>('idle')
  const isCopied = state === 'copied'

  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setState('idle'), shownFor)
    return () => clearTimeout(timer)
  }, [isCopied])

  return {
    state,
    /** For a polite status line. */
    message: { idle: '', copying: '', copied: 'Copied', failed: 'Couldn’t copy. Try again.' }[
      state
    ],
    copy() {
      setState('copying')
      BridgeClient.copyConversationResponse(text).then(
        () => setState('copied'),
        () => setState('failed'),
      )
    },
  }
}
