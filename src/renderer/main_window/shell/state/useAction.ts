import { useCallback, useEffect, useRef, useState } from 'react'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from './AppStore.ts'

interface Action<Name> {
  name: Name
  stop: AbortController
  ended: Promise<void>
}

/**
 * What the user does on a screen, one action after the other: one that is asked for while another runs
 * waits for its turn, and a second press on the same does nothing. A failure that comes when the
 * screen is gone shows in the window's banner.
 */
export function useAction<Name extends string>() {
  /** The names of the action that runs and of those that wait. */
  const [pending, setPending] = useState<readonly Name[]>([])
  const [failure, setFailure] = useState<string | null>(null)
  const actions = useRef<readonly Action<Name>[]>([])
  const isShown = useRef(false)

  const keep = useCallback((kept: readonly Action<Name>[]) => {
    actions.current = kept
    setPending(kept.map(({ name }) => name))
  }, [])

  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
      for (const { stop } of actions.current) stop.abort()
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
      if (actions.current.some((action) => action.name === name)) return
      const previous = actions.current.at(-1)
      const own: Action<Name> = { name, stop: new AbortController(), ended: Promise.resolve() }
      const { signal } = own.stop
      const isWanted = () => actions.current.includes(own)
      const perform = async () => {
        if (previous) await previous.ended
        if (!isWanted()) return
        try {
          await work(signal)
        } catch (error) {
          if (isWanted() && error !== signal.reason) {
            const tell = isShown.current ? setFailure : useAppStore.getState().setError
            tell(describe(error))
          }
        }
        if (isWanted()) keep(actions.current.filter((action) => action !== own))
      }
      keep([...actions.current, own])
      setFailure(null)
      own.ended = perform()
      await own.ended
    },
    [keep],
  )

  /** Gives up what runs or waits; nothing of it is told any more. */
  const stop = useCallback(() => {
    for (const { stop } of actions.current) stop.abort()
    keep([])
  }, [keep])

  return { run, running: pending[0] ?? null, pending, failure, setFailure, stop }
}
