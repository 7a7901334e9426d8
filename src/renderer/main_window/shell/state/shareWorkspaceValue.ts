import { useSyncExternalStore } from 'react'
import { BridgeClient } from '../client/BridgeClient.ts'
import { shareSource } from '../helpers/shareSource.ts'

interface Source<Value> {
  read: () => Promise<Value>
  onChanged: (listener: (value: Value) => void) => () => void
}

/**
 * Something of the open workspace that many screens show: read for the first of them, and followed
 * for as long as there is one.
 */
export function shareWorkspaceValue<Value>({ read, onChanged }: Source<Value>) {
  let current: Value | null = null
  /** Raised by whatever makes the answers of earlier reads out of date. */
  let latest = 0

  const changes = shareSource(() => {
    const subscriptions = [
      onChanged(set),
      BridgeClient.onWorkspaceEvent(({ type }) => {
        if (type === 'opened') void load()
      }),
    ]
    void load()
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      latest++
    }
  })

  /** Also for whoever has just saved another one. */
  function set(value: Value) {
    latest++
    if (JSON.stringify(value) === JSON.stringify(current)) return
    current = value
    changes.tell()
  }

  async function load() {
    const own = ++latest
    try {
      const value = await read()
      if (own === latest) set(value)
    } catch {
      // The last one stays; the next change or workspace reads it again.
    }
  }

  const get = () => current
  return {
    get,
    set,
    subscribe: changes.subscribe,
    /** Null until it is known. */
    use: () => useSyncExternalStore(changes.subscribe, get),
  }
}
