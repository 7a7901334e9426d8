import { useCallback } from 'react'
import { formatTime, type TimeForm } from '../helpers/formatTime.ts'
import { useWorkspaceTimezone } from './workspaceTimezone.ts'

export type TimeFormat = ReturnType<typeof useTimeFormat>

/** Writes times as the clock of the open workspace shows them, until it is known as this computer's. */
export function useTimeFormat() {
  const timeZone = useWorkspaceTimezone()?.effectiveTimezone
  return useCallback((text: string, form: TimeForm) => formatTime(text, form, timeZone), [timeZone])
}
