/*
 * Edits the agent's name as a draft beside the saved one and writes it through the bridge on
 * submit. Typing touches only the draft and hides the notice of the last save. The button and the
 * submit handler share one condition, `canSave`.
 */
import { BridgeClient } from '../client/BridgeClient.ts'
import { Button } from '../elements/Button.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { StatusPill } from '../elements/StatusPill.tsx'
import { TextField } from '../elements/TextField.tsx'
import { useAppStore } from '../state/AppStore.ts'
import styles from './settings.module.css'
import { useDraft } from './useDraft.ts'
import { useManifestSave } from './useManifestSave.ts'

export function IdentitySection() {
  const savedName = useAppStore((state) => state.manifest?.tavrinName)
  const [name, setName] = useDraft(savedName ?? 'Tavrin')
  const { save, isSaving, isSaved, hideSavedNotice } = useManifestSave()
  const newName = name.trim()
  // Without a saved name there is nothing to compare with, so saving stays off. With "Scout"
  // saved, " Scout " trims to the same name and can't be saved, nor can blanks alone.
  const canSave = savedName !== undefined && newName !== '' && newName !== savedName && !isSaving

  return (
    <SettingsSection title="Identity" summary={savedName ?? 'Tavrin'}>
      <form
        className={styles.fieldRow}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load the page anew.
          event.preventDefault()
          if (canSave) save(() => BridgeClient.updateWorkspaceIdentity(newName))
        }}
      >
        <TextField
          label="Agent name"
          value={name}
          maxLength={80}
          placeholder="Tavrin"
          onChange={(event) => {
            setName(event.target.value)
            hideSavedNotice()
          }}
        />
        <Button type="submit" kind="primary" disabled={!canSave} busy={isSaving}>
          {isSaving ? 'Saving…' : 'Save agent name'}
        </Button>
        <div role="status">{isSaved && <StatusPill tone="good">Identity updated</StatusPill>}</div>
      </form>
    </SettingsSection>
  )
}
