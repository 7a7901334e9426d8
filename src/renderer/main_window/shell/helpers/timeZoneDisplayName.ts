import { isValidTimeZone } from '../../../../shared/records/timezones.ts'

const anyTime = Date.UTC(2026, 0, 1, 12)

/** What people call a time zone, in English. */
export function timeZoneDisplayName(timeZone: string) {
  // A new zone may be known to the application and not yet to the browser that shows the window.
  const name =
    isValidTimeZone(timeZone) &&
    new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longGeneric' })
      .formatToParts(anyTime)
      .find(({ type }) => type === 'timeZoneName')?.value
  return name || timeZone.replaceAll('_', ' ')
}
