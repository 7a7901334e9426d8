import { useState } from 'react'
import type { SetupDraft } from '../../../../shared/records/setupJourney.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { TextField } from '../elements/TextField.tsx'
import { timeZoneDisplayName } from '../helpers/timeZoneDisplayName.ts'
import type { useFolderCheck } from './useFolderCheck.ts'
import styles from './WorkspaceOptions.module.css'

interface Props {
  draft: SetupDraft
  folder: ReturnType<typeof useFolderCheck>
  hasValidTimezone: boolean
  onChange: (fields: Partial<SetupDraft>) => void
  onChooseFolder: () => void
}

/** Where the memory lives and which clock it follows; most people leave both as they are. */
export function WorkspaceOptions({
  draft,
  folder,
  hasValidTimezone,
  onChange,
  onChooseFolder,
}: Props) {
  const { timezone, workspacePath } = draft
  const state = folder.verdict?.state
  const [open, setOpen] = useState(false)
  // Opens by itself when something needs a look, but never closes: the user may be typing in it.
  const needsLook =
    !workspacePath.trim() || !!folder.error || (!!state && state !== 'new') || !hasValidTimezone
  if (needsLook && !open) setOpen(true)

  return (
    <Disclosure
      title="Workspace options"
      note={!open && workspacePath}
      open={open}
      onOpenChange={setOpen}
    >
      <div className={styles.options}>
        <div>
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
          <FolderNote {...folder} />
        </div>
        {/* A workspace that exists already has its time zone. */}
        {state !== 'existing' && (
          <TextField
            label="Timezone"
            placeholder="system"
            maxLength={100}
            spellCheck={false}
            value={timezone}
            hint={hasValidTimezone && zoneName(timezone.trim())}
            error={hasValidTimezone ? null : 'Choose a valid time zone'}
            onChange={(event) => onChange({ timezone: event.target.value })}
          />
        )}
      </div>
    </Disclosure>
  )
}

/** Always one line at least: the page must not move while the user types a path. */
function FolderNote({ verdict, error, checking }: ReturnType<typeof useFolderCheck>) {
  const problem = error ?? (verdict && 'message' in verdict ? verdict.message : null)
  if (problem) {
    return (
      <p className={styles.problem} role="alert">
        {problem}
      </p>
    )
  }
  return (
    <p className={styles.note} role="status">
      {checking
        ? 'Checking workspace folder…'
        : 'Your memory lives in this folder, as Markdown documents.'}
    </p>
  )
}

function zoneName(timezone: string) {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  return timeZoneDisplayName(!timezone || timezone === 'system' ? timeZone : timezone)
}
