import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'

const labels = new Map<string, string>()

/** Made once for each zone: the platform takes its time over hundreds of names. */
export function timezoneOptionLabel(zone: string) {
  const known = labels.get(zone)
  if (known !== undefined) return known
  const label = `${timeZoneDisplayName(zone)} — ${zone.replaceAll('_', ' ')}`
  labels.set(zone, label)
  return label
}

/** The zones that the user most likely wants come first; none comes twice. */
export function timezoneChoices(preference: string, systemTimezone: string) {
  const likely = preference === 'system' ? [systemTimezone] : [systemTimezone, preference]
  return [...new Set([...likely, 'UTC', ...Intl.supportedValuesOf('timeZone')])]
}
