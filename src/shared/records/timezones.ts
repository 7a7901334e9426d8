import * as z from 'zod'

const maximumNameLength = 100
const maximumRememberedNames = 128
const rememberedNames = new Map<string, boolean>()

/** Whether the platform knows the zone. Asking it is slow, so the latest answers are remembered. */
export function isValidTimeZone(name: string) {
  if (name === '' || name.length > maximumNameLength) return false
  const remembered = rememberedNames.get(name)
  if (remembered !== undefined) return remembered

  const [oldest] = rememberedNames.keys()
  if (oldest !== undefined && rememberedNames.size >= maximumRememberedNames) {
    rememberedNames.delete(oldest)
  }
  const isValid = isKnownToFormatter(name)
  rememberedNames.set(name, isValid)
  return isValid
}

function isKnownToFormatter(timeZone: string) {
  try {
    new Intl.DateTimeFormat('en', { timeZone })
    return true
  } catch {
    return false
  }
}

const timezoneNameSchema = z.string().trim().refine(isValidTimeZone, 'Choose a valid time zone')

/** A zone of the user's choice, or "system" for the zone of the computer. */
export const timezonePreferenceSchema = z.union([z.literal('system'), timezoneNameSchema])
export type TimezonePreference = z.infer<typeof timezonePreferenceSchema>

/** What the main process has found out; to check the zones again would slow every page's start. */
export const timezoneStateSchema = z.object({
  preference: z.string(),
  systemTimezone: z.string(),
  effectiveTimezone: z.string(),
})
export type TimezoneState = z.infer<typeof timezoneStateSchema>
