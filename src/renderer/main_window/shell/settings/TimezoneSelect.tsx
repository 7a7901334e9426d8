/*
 * Offers time zones in a picker, the computer's own first. That choice has the value `system` and
 * not a zone name, so the caller can tell it from the same zone picked by name.
 */
import { Picker } from '../elements/Picker.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { timezoneChoices, timezoneOptionLabel } from './timezoneChoices.ts'

interface Props {
  /**
   * Either `system` or the name of a zone.
   */
  value: string
  systemTimezone: string
  onChange: (preference: string) => void
  disabled?: boolean
}

/** The computer's own zone, or any that the platform knows. */
export function TimezoneSelect({ value, systemTimezone, onChange, disabled = false }: Props) {
  return (
    <Picker
      label="Time zone"
      value={value}
      disabled={disabled}
      options={[
        { value: 'system', label: `System — ${timeZoneDisplayName(systemTimezone)}` },
        ...timezoneChoices(value, systemTimezone).map((zone) => ({
          value: zone,
          label: timezoneOptionLabel(zone),
        })),
      ]}
      onChange={onChange}
    />
  )
}
