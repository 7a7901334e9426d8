/*
 * Shows the folder name and full path of the open workspace and lets the user open another one.
 * The choice runs through `useAction`, which supplies the button's busy state and the failure
 * shown below it.
 */
import { Folder } from 'lucide-react'
import { openChosenWorkspace } from '../client/openWorkspaceIn.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { useAppStore } from '../state/AppStore.ts'
import { useAction } from '../state/useAction.ts'
import styles from './settings.module.css'

export function SystemSection() {
  // The folder name is the last non-empty part after splitting at both kinds of slash, so
  // `/data/Notes/` and `C:\data\Notes` both give `Notes`.
  const path = useAppStore((state) => state.workspacePath) ?? ''
  const { run, running, failure } = useAction<'choose'>()
  return (
    <SettingsSection title="System" summary="Workspace location" anchor="system">
      <h3 className={styles.heading}>Workspace</h3>
      <div className={styles.place}>
        <Folder size={18} strokeWidth={1.75} aria-hidden />
        <div>
          <strong>{path.split(/[\\/]/).findLast(Boolean)}</strong>
          <p className={styles.path}>{path}</p>
        </div>
      </div>
      {/* The way back to one's own workspace, for whoever has looked at a restored copy. */}
      <Button busy={running !== null} onClick={() => run('choose', openChosenWorkspace)}>
        Open another workspace
      </Button>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </SettingsSection>
  )
}
