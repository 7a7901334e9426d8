import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { CalendarAccount, CalendarEvent } from '../../shared/records/calendar.ts'

/** The same for one calendar whichever AI reads it, so that its copy outlives a change of the AI. */
export function calendarIdentityKey({
  connectorId,
  address,
  identityKey,
}: Pick<CalendarAccount, 'connectorId' | 'address' | 'identityKey'>) {
  const known = address?.trim().toLowerCase()
  return known ? sha256Hex(JSON.stringify([connectorId, known])) : identityKey
}

export function routedEventKey(
  identityKey: string,
  { calendarId, providerEventId, start }: CalendarEvent,
) {
  return sha256Hex(JSON.stringify([identityKey, calendarId, providerEventId, start]))
}
