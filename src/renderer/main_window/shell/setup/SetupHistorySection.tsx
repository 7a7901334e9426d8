/*
 * Lets the user change the history window and reopen the set-up from the settings. A choice goes
 * over the bridge, and the journey that comes back replaces the shared one, from which the picker
 * takes its value again. Both actions share one `useAction`, so neither can start while the other
 * runs, and their failures appear in the same notice.
 */
import { useNavigate } from 'react-router'
import type { SetupHistoryWindow } from '../../../../shared/records/setupJourney.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { stepErrorMessage } from '../client/bridgeErrors.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { Picker } from '../elements/Picker.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import settingsStyles from '../settings/settings.module.css'
import { setSetupJourney, useSetupJourney } from '../state/setupJourney.ts'
import { useAction } from '../state/useAction.ts'
import { resumeSetup } from './resumeSetup.ts'

/**
 * `value` is the text that the picker works with, `days` the number that the bridge takes. The
 * type does not tie the two together within a row, so they must be kept equal by hand.
 */
const windows: { value: `${SetupHistoryWindow}`; days: SetupHistoryWindow; label: string }[] = [
  { value: '0', days: 0, label: 'Start fresh—skip history' },
  { value: '30', days: 30, label: '30 days' },
  { value: '90', days: 90, label: '90 days' },
]

/** How much of the past Tavrin reads, and the way back into the set-up. */
export function SetupHistorySection() {
  const navigate = useNavigate()
  const journey = useSetupJourney()
  const { run, running, failure } = useAction<'window' | 'open'>()
  // Without a journey this falls back to the row of 0 days, while the picker is disabled and the
  // summary left out. The `!` needs a row for each possible window: a number without one would
  // break the drawing below.
  const chosen = windows.find(({ days }) => days === (journey?.historyWindowDays ?? 0))!
  const choose = (value: string) => {
    // For example, '30' finds the row whose `days` is 30, and that number is sent.
    const { days } = windows.find((window) => window.value === value)!
    return run(
      'window',
      async () => setSetupJourney(await BridgeClient.updateSetupHistoryWindow(days)),
      stepErrorMessage,
    )
  }
  return (
    <SettingsSection title="Setup & history" summary={journey && chosen.label} anchor="setup">
      <p className={settingsStyles.note}>
        Choose whether to review older email and calendar history.
      </p>
      <div className={settingsStyles.fieldRow}>
        <Picker
          label="History window"
          options={windows}
          value={chosen.value}
          disabled={!journey || running !== null}
          onChange={choose}
        />
        <Button
          disabled={running !== null}
          onClick={() =>
            run('open', async () => navigate(await resumeSetup('elsewhere')), stepErrorMessage)
          }
        >
          Open Setup
        </Button>
      </div>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </SettingsSection>
  )
}
