import { useSyncExternalStore } from 'react'
import type { TimezoneState } from '../../../../shared/records/timezones.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { shareSource } from './shareSource.ts'

let current: TimezoneState | null = null
/** Raised by whatever makes the answers of earlier loads out of date. */
let latest = 0

const changes = shareSource(() => {
  const subscriptions = [
    BridgeClient.onWorkspaceTimezoneChanged(setWorkspaceTimezone),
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

/** The first listener has the zone read; while there is one, changes are followed. */
export const subscribeWorkspaceTimezone = changes.subscribe

/** The time zone of the open workspace; null until it is known. */
export const useWorkspaceTimezone = () =>
  useSyncExternalStore(subscribeWorkspaceTimezone, () => current)

/** Until the workspace's zone is known, the computer's own. */
export const effectiveWorkspaceTimezone = () =>
  current?.effectiveTimezone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone

/** Also for whoever has just saved another zone. */
export function setWorkspaceTimezone(timezone: TimezoneState) {
  latest++
  if (JSON.stringify(timezone) === JSON.stringify(current)) return
  current = timezone
  changes.tell()
}

async function load() {
  const own = ++latest
  try {
    const timezone = await BridgeClient.workspaceTimezone()
    if (own === latest) setWorkspaceTimezone(timezone)
  } catch {
    // The last zone stays; the next change or workspace reads it again.
  }
}
