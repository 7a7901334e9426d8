import { useCallback, useEffect, useEffectEvent, useRef } from 'react'
import { create } from 'zustand'
import { isSameJson } from '../../../../shared/isSameJson.ts'
import { describeBridgeError } from '../client/bridgeErrors.ts'
import { useAppStore } from './AppStore.ts'
import { createRefreshScheduler, type RefreshScheduler } from './createRefreshScheduler.ts'

interface Reading {
  /** The last answer; it stays when a later read fails. */
  value?: unknown
  /** Why the last read failed. */
  failure: string | null
}

interface Readings {
  workspace: string | undefined
  readings: Readonly<Record<string, Reading>>
}

/** Of the open workspace only, so that a page begins with what it showed when it was left. */
const useReadings = create<Readings>()(() => ({ workspace: undefined, readings: {} }))

interface Options {
  stateIntervalMs?: number
  /** Reads again when this is another one; the last answer stays in sight meanwhile. */
  revision?: string | null
}

const nothingYet: Reading = { failure: null }

/** What is being read, or was, for screens that aren't there yet. */
const ahead = new Set<string>()
/** A screen that comes later, as after the set-up, reads at once: much has changed by then. */
const aheadLastsMs = 10_000
/** Until then nobody has heard of changes, so that such a screen reads again when it has been drawn. */
const aheadHoldsMs = 3000

/**
 * What the application keeps, read again on the refresh schedule for as long as the screen is shown.
 * @param name Says all that the answer depends on; null reads nothing.
 * @param read Its signal is aborted when the answer is no longer wanted.
 */
export function useRefreshed<Value>(
  name: string | null,
  read: (signal: AbortSignal) => Promise<Value>,
  { stateIntervalMs = 0, revision }: Options = {},
) {
  const workspace = useAppStore(({ manifest }) => manifest?.workspaceId)
  const reading = useReading(name)
  const scheduler = useRef<RefreshScheduler | null>(null)
  /** Raised by whatever makes the answer of a read under way an old one. */
  const taken = useRef(0)
  const readNow = useEffectEvent(read)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision has another answer.
  useEffect(() => {
    if (name === null) return
    let request = new AbortController()
    const load = async (isCurrent: () => boolean) => {
      const before = taken.current
      const isWanted = () => isCurrent() && taken.current === before
      try {
        const value = await readNow(request.signal)
        if (isWanted()) keep(workspace, name, { value, failure: null })
      } catch (error) {
        if (isWanted()) keep(workspace, name, { failure: describeBridgeError(error) })
      }
    }
    const endLastRequest = () => {
      request.abort()
      request = new AbortController()
    }
    const isRead = ahead.delete(`${workspace} ${name}`)
    const own = createRefreshScheduler(load, endLastRequest, { stateIntervalMs, initial: !isRead })
    if (isRead) setTimeout(own.changed, aheadHoldsMs)
    scheduler.current = own
    return own.dispose
  }, [workspace, name, stateIntervalMs, revision])

  const take = useCallback(
    (value: Value) => {
      taken.current++
      if (name !== null) keep(workspace, name, { value, failure: null })
    },
    [workspace, name],
  )

  return {
    ...((reading ?? nothingYet) as Reading & { value?: Value }),
    /** Reads again at once. */
    refresh: useCallback(() => scheduler.current?.request(), []),
    /** What is shown has changed: reads again as soon as the schedule allows. */
    changed: useCallback(() => scheduler.current?.changed(), []),
    /** Shows the answer that an action brought. */
    take,
    /** Shows what an action has changed of the answer, as that is by now. */
    amend: useCallback(
      (change: (value: Value) => Value) => {
        const { value } = (name !== null && useReadings.getState().readings[name]) || {}
        if (value !== undefined) take(change(value as Value))
      },
      [name, take],
    ),
  }
}

/** What another part of the screen has read under this name; nothing before its first answer. */
export function useReading(name: string | null) {
  const workspace = useAppStore(({ manifest }) => manifest?.workspaceId)
  return useReadings((known) =>
    name !== null && known.workspace === workspace ? known.readings[name] : undefined,
  )
}

/** Reads what a screen will show before it is there, so that it is drawn whole at once. */
export async function readAhead<Value>(name: string, read: () => Promise<Value>) {
  const workspace = useAppStore.getState().manifest?.workspaceId
  const place = `${workspace} ${name}`
  ahead.add(place)
  setTimeout(() => ahead.delete(place), aheadLastsMs)
  try {
    const value = await read()
    const known = useReadings.getState()
    // The screen may be there already, and what the user has changed on it is newer.
    const isFirst = known.workspace !== workspace || !known.readings[name]
    if (isFirst) keep(workspace, name, { value, failure: null })
    return value
  } catch {
    // The screen reads again, and says what is wrong.
    ahead.delete(place)
    return undefined
  }
}

function keep(workspace: string | undefined, name: string, news: Reading) {
  // What an action brings late would take the place of all that is shown of the next workspace.
  if (useAppStore.getState().manifest?.workspaceId !== workspace) return
  useReadings.setState((known) => {
    const readings = known.workspace === workspace ? known.readings : {}
    const reading = { ...readings[name], ...news }
    // Most readings only confirm what is shown, and nobody has to draw that again.
    if (isSameJson(reading, readings[name])) return known
    return { workspace, readings: { ...readings, [name]: reading } }
  })
}
