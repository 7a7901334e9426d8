/*
 * Shares one timezone state between all that import it: it is read over the bridge, follows the
 * change events and can be set directly. The hook serves components, the getter code that needs
 * the zone's name at once.
 */
import type { TimezoneState } from '../../../../shared/records/timezones.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { shareWorkspaceValue } from './shareWorkspaceValue.ts'

const timezone = shareWorkspaceValue<TimezoneState>({
  read: BridgeClient.workspaceTimezone,
  onChanged: BridgeClient.onWorkspaceTimezoneChanged,
})

export const subscribeWorkspaceTimezone = timezone.subscribe
export const useWorkspaceTimezone = timezone.use
export const setWorkspaceTimezone = timezone.set

/** Until the workspace's zone is known, that of the computer. */
export const effectiveWorkspaceTimezone = () =>
  timezone.get()?.effectiveTimezone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone
