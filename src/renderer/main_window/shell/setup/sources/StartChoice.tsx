/*
 * Offers a fresh start or a look back as two radio buttons, with a picker for 30 or 90 days once
 * history is chosen. It keeps no choice of its own: what is checked follows `days`, and a new
 * choice shows only when the parent passes it back.
 */
import { useId } from 'react'
import type { SetupHistoryWindow } from '../../../../../shared/records/setupJourney.ts'
import { Picker } from '../../elements/Picker.tsx'
import styles from './StartChoice.module.css'

interface Props {
  days: SetupHistoryWindow
  disabled: boolean
  onChoose: (days: SetupHistoryWindow) => void
}

/** How far back the first review reads. */
export function StartChoice({ days, disabled, onChoose }: Props) {
  // The shared name makes the two radio buttons one group, and `useId` keeps that group apart from
  // others on the page.
  const name = useId()
  // Compares only whether both values are above zero. With `days` at 90, the button for 30 is
  // checked and the one for 0 is not.
  const choice = (value: SetupHistoryWindow) => ({
    type: 'radio',
    className: 'visuallyHidden',
    name,
    checked: value > 0 === days > 0,
    onChange: () => onChoose(value),
  })
  return (
    <fieldset className={styles.choices} disabled={disabled}>
      <legend>How would you like to start?</legend>
      <label className={styles.choice}>
        <input {...choice(0)} />
        <strong>
          Start fresh <span>Recommended</span>
        </strong>
        <small>
          Start with new email and upcoming calendar events. Uses less AI allowance upfront. You can
          review older history later in Settings → Setup & history.
        </small>
      </label>
      <label className={styles.choice}>
        <input {...choice(30)} />
        <strong>Review my recent history</strong>
        <small>
          Build context from past email and calendar events. This can use a substantial portion of
          your Claude or ChatGPT allowance.
        </small>
      </label>
      {days > 0 && (
        <Picker
          label="History to review"
          className={styles.window}
          value={String(days)}
          disabled={disabled}
          options={[
            { value: '30', label: '30 days' },
            { value: '90', label: '90 days' },
          ]}
          onChange={(value) => onChoose(value === '90' ? 90 : 30)}
        />
      )}
    </fieldset>
  )
}
