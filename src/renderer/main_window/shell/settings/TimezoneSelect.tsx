import { SelectField } from '../elements/SelectField.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import { timezoneChoices, timezoneOptionLabel } from './timezoneChoices.ts'

interface Props {
  value: string
  systemTimezone: string
  onChange: (preference: string) => void
  disabled?: boolean
}

/** The computer's own zone, or any that the platform knows. */
export function TimezoneSelect({ value, systemTimezone, onChange, disabled = false }: Props) {
  return (
    <SelectField
      label="Time zone"
      value={value}
      disabled={disabled}
      onChange={(event) => onChange(event.target.value)}
    >
      <option value="system">System — {timeZoneDisplayName(systemTimezone)}</option>
      {timezoneChoices(value, systemTimezone).map((zone) => (
        <option key={zone} value={zone}>
          {timezoneOptionLabel(zone)}
        </option>
      ))}
    </SelectField>
  )
}
