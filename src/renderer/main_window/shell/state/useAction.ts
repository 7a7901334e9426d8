import { useCallback, useEffect, useRef, useState } from 'react'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from './AppStore.ts'

/**
 * What the user does on a screen, one action at a time: while one runs, another press does nothing.
 * A failure that comes when the screen is gone shows in the window's banner.
 */
export function useAction<Name extends string>() {
  /** The name of the action that runs. */
  const [running, setRunning] = useState<Name | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const current = useRef<AbortController | null>(null)
  const isShown = useRef(false)

  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
      current.current?.abort()
    }
  }, [])

  /**
   * @param work Asks its signal after each answer whether anybody still waits for it.
   * @param describe Says what went wrong.
   */
  const run = useCallback(
    async (
      name: Name,
      work: (signal: AbortSignal) => Promise<unknown>,
      describe: (error: unknown) => string = describeBridgeError,
    ) => {
      if (current.current) return
      const own = new AbortController()
      const isWanted = () => current.current === own
      current.current = own
      setRunning(name)
      setFailure(null)
      try {
        await work(own.signal)
      } catch (error) {
        if (isWanted() && error !== own.signal.reason) {
          const tell = isShown.current ? setFailure : useAppStore.getState().setError
          tell(describe(error))
        }
      }
      if (!isWanted()) return
      current.current = null
      setRunning(null)
    },
    [],
  )

  /** Gives up what runs; nothing of it is told any more. */
  const stop = useCallback(() => {
    current.current?.abort()
    current.current = null
    setRunning(null)
  }, [])

  return { run, running, failure, setFailure, stop }
}
