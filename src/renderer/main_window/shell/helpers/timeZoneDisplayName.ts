const anyTime = Date.UTC(2026, 0, 1, 12)

/** What people call a time zone, in English. */
export function timeZoneDisplayName(timeZone: string) {
  return (
    new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longGeneric' })
      .formatToParts(anyTime)
      .find(({ type }) => type === 'timeZoneName')?.value ?? timeZone.replaceAll('_', ' ')
  )
}
