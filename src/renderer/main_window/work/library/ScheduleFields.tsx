/*
 * Lets the user edit a schedule: the frequency first, then the fields that this frequency has. The
 * parent owns the schedule, and each change hands it a whole new one through onChange. Choosing a
 * frequency starts again from its template, while the other fields copy the present schedule and
 * replace one value.
 */
import type { RoutineSchedule } from '../../../../shared/records/routines.ts'
import { Picker } from '../../shell/elements/Picker.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import styles from './RoutineDetailDialog.module.css'
import { dayNames, weekNames } from './scheduleSummary.ts'

/**
 * The time of day that every template except the hourly one begins with.
 */
const localTime = '06:00'

/** What each frequency begins with. */
const schedules: { label: string; schedule: RoutineSchedule }[] = [
  { label: 'Hourly', schedule: { frequency: 'hourly', minute: 0 } },
  { label: 'Daily', schedule: { frequency: 'daily', localTime } },
  { label: 'Weekdays only', schedule: { frequency: 'weekdays', localTime } },
  { label: 'Weekly', schedule: { frequency: 'weekly', weekday: 1, localTime } },
  { label: 'Monthly', schedule: { frequency: 'monthly', weekday: 1, weekOfMonth: 1, localTime } },
]
/**
 * Derived from the templates, so that each frequency on offer has one to begin with.
 */
const frequencies = schedules.map(({ label, schedule }) => ({ value: schedule.frequency, label }))

/**
 * Nothing of the earlier schedule is carried over: going from weekly at 09:30 to daily gives
 * 06:00. The template itself is returned and not a copy, so a schedule must be replaced, never
 * changed in place.
 */
function scheduleForFrequency(frequency: RoutineSchedule['frequency']) {
  return schedules.find(({ schedule }) => schedule.frequency === frequency)!.schedule
}

interface Props {
  schedule: RoutineSchedule
  disabled: boolean
  onChange: (schedule: RoutineSchedule) => void
}

export function ScheduleFields({ schedule, disabled, onChange }: Props) {
  return (
    <div className={styles.fields}>
      <Picker
        label="Frequency"
        options={frequencies}
        value={schedule.frequency}
        disabled={disabled}
        onChange={(frequency) => onChange(scheduleForFrequency(frequency))}
      />
      {schedule.frequency === 'hourly' ? (
        <TextField
          label="Minute"
          type="number"
          min={0}
          max={59}
          hint="Hourly runs can use significantly more AI."
          value={schedule.minute}
          onChange={({ target }) =>
            onChange({ ...schedule, minute: clampMinute(Number(target.value)) })
          }
        />
      ) : (
        <TextField
          label="Local time"
          type="time"
          value={schedule.localTime}
          onChange={({ target }) => onChange({ ...schedule, localTime: target.value })}
        />
      )}
      {'weekday' in schedule && (
        <Picker
          label="Day"
          options={numbered(dayNames)}
          value={String(schedule.weekday)}
          disabled={disabled}
          onChange={(weekday) => onChange({ ...schedule, weekday: Number(weekday) })}
        />
      )}
      {'weekOfMonth' in schedule && (
        <Picker
          label="Week"
          options={numbered(weekNames)}
          value={String(schedule.weekOfMonth)}
          disabled={disabled}
          onChange={(week) => onChange({ ...schedule, weekOfMonth: Number(week) })}
        />
      )}
    </div>
  )
}

/**
 * Values count from 1, as weekday and weekOfMonth do, so "Tuesday" gets "2". They are strings for
 * the picker, and the change handlers turn them back with Number.
 */
const numbered = (names: string[]) =>
  names.map((label, index) => ({ value: String(index + 1), label }))

/**
 * Keeps the minute a whole number from 0 to 59: 75 becomes 59, -3 becomes 0 and 12.7 becomes 12.
 * Input that is no number gives NaN, which the || turns into 0.
 */
const clampMinute = (minute: number) => Math.min(59, Math.max(0, Math.trunc(minute) || 0))
