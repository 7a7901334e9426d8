import { useSyncExternalStore } from 'react'
import type { TimezoneState } from '../../../../shared/records/timezones.ts'
import { BridgeClient } from '../client/BridgeClient.ts'

const listeners = new Set<() => void>()
let current: TimezoneState | null = null
/** Raised by whatever makes the answers of earlier loads out of date. */
let latest = 0
let subscriptions: (() => void)[] = []

/** The time zone of the open workspace; null until it is known. */
export const useWorkspaceTimezone = () =>
  useSyncExternalStore(subscribeWorkspaceTimezone, () => current)

/** Until the workspace's zone is known, the computer's own. */
export const effectiveWorkspaceTimezone = () =>
  current?.effectiveTimezone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone

/** The first listener has the zone read; while there is one, changes are followed. */
export function subscribeWorkspaceTimezone(listener: () => void) {
  // Each subscription ends on its own, also when one function listens twice.
  const own = () => listener()
  listeners.add(own)
  if (listeners.size === 1) {
    subscriptions = [
      BridgeClient.onWorkspaceTimezoneChanged(setWorkspaceTimezone),
      BridgeClient.onWorkspaceEvent(({ type }) => {
        if (type === 'opened') void load()
      }),
    ]
    void load()
  }
  return () => {
    if (!listeners.delete(own) || listeners.size > 0) return
    for (const unsubscribe of subscriptions) unsubscribe()
    latest++
  }
}

/** Also for whoever has just saved another zone. */
export function setWorkspaceTimezone(timezone: TimezoneState) {
  latest++
  if (JSON.stringify(timezone) === JSON.stringify(current)) return
  current = timezone
  for (const listener of [...listeners]) listener()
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
