import { useState } from 'react'
import type { SetupDraft } from '../../../../shared/records/setupJourney.ts'
import { Button } from '../elements/Button.tsx'
import { TextField } from '../elements/TextField.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import styles from './WorkspaceOptions.module.css'

interface Props {
  draft: SetupDraft
  /** A workspace that exists already has its time zone. */
  hasTimezone: boolean
  hasValidTimezone: boolean
  /** The folder or the time zone can't stay as it is, or the user should look at it. */
  needsAttention: boolean
  onChange: (fields: Partial<SetupDraft>) => void
  onChooseFolder: () => void
}

/** Where the memory lives and which clock it follows; most people leave both as they are. */
export function WorkspaceOptions({
  draft,
  hasTimezone,
  hasValidTimezone,
  needsAttention,
  onChange,
  onChooseFolder,
}: Props) {
  const [open, setOpen] = useState(false)
  // Opens by itself but never closes by itself: the user may be typing in it.
  const mustShow = needsAttention || !hasValidTimezone
  if (mustShow && !open) setOpen(true)

  const { timezone, workspacePath } = draft
  return (
    <details
      className={styles.options}
      open={open}
      onToggle={(event) => setOpen(event.currentTarget.open)}
    >
      <summary>
        Workspace options
        {!open && <span className={styles.folder}>{workspacePath}</span>}
      </summary>
      <div className={styles.fields}>
        <div className={styles.place}>
          <TextField
            label="Workspace folder"
            required
            maxLength={4000}
            spellCheck={false}
            value={workspacePath}
            onChange={(event) => onChange({ workspacePath: event.target.value })}
          />
          <Button onClick={onChooseFolder}>Choose folder</Button>
        </div>
        {hasTimezone && (
          <TextField
            label="Timezone"
            placeholder="system"
            maxLength={100}
            spellCheck={false}
            value={timezone}
            hint={hasValidTimezone && zoneHint(timezone.trim())}
            error={hasValidTimezone ? null : 'Choose a valid time zone'}
            onChange={(event) => onChange({ timezone: event.target.value })}
          />
        )}
      </div>
    </details>
  )
}

function zoneHint(timezone: string) {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  return timeZoneDisplayName(!timezone || timezone === 'system' ? timeZone : timezone)
}
