/*
 * Lets the user set how the assistant writes, by a preset, by single controls or in free words.
 * Two copies of the settings run through the code: saved, which the summary describes, and edit,
 * which the form changes and the preview tries out. Nothing in edit counts as saved until the user
 * presses the save button; cancel and reset are handled by the hook too.
 */
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { Picker } from '../elements/Picker.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import { TextArea } from '../elements/TextArea.tsx'
import { ChoiceCard } from './ChoiceCard.tsx'
import styles from './CommunicationSettingsSection.module.css'
import { CommunicationControls, CommunicationPresets, presetName } from './communicationStyles.ts'
import { StylePreview } from './StylePreview.tsx'
import { useCommunicationSettings } from './useCommunicationSettings.ts'

type Settings = ReturnType<typeof useCommunicationSettings>

/** How the assistant writes to the user. */
export function CommunicationSettingsSection() {
  // Called once for the whole section, so the summary, the form and the preview all work from the
  // same edit.
  const settings = useCommunicationSettings()
  const { error, reload } = settings
  return (
    <SettingsSection
      title="Communication & personality"
      summary={summarize(settings)}
      anchor="communication"
    >
      <StyleForm {...settings} />
      {error && (
        <Notice
          tone="danger"
          action={
            <Button kind="quiet" small onClick={reload}>
              Reload saved settings
            </Button>
          }
        >
          {error}
        </Notice>
      )}
      <StylePreview style={settings.edit} disabled={!settings.saved} />
    </SettingsSection>
  )
}

/**
 * Describes the saved settings and not the edit, so picking another preset leaves its name here
 * unchanged and adds "Unsaved changes".
 */
function summarize({ saved, activity, isDirty }: Settings) {
  // Without saved settings there is nothing to describe, and the activity tells a load still under
  // way from one that brought nothing.
  if (!saved) return activity === 'loading' ? 'Loading…' : 'Settings unavailable'
  const parts = [presetName(saved), saved.length, saved.tone]
  // Custom text made of spaces alone does not count.
  if (saved.custom.trim()) parts.push('Custom instructions')
  if (isDirty) parts.push('Unsaved changes')
  return parts.join(' · ')
}

/**
 * Every control hands change a complete new edit, spread from the current one with its own fields
 * written last. A preset therefore overwrites the fields it names and leaves the others as they
 * were.
 */
function StyleForm(settings: Settings) {
  const { saved, edit, activity, isDirty, status, change, save, cancel, reset } = settings
  // Worked out from the edit each time and not stored, so changing a single control can also
  // change which card is marked as chosen.
  const personality = presetName(edit)
  // True as well when nothing is going on but no settings were loaded, which keeps the user from
  // editing and saving over settings never seen. The fieldset disables all the controls inside it
  // at once; the buttons below stand outside and must check this themselves.
  const isWaiting = activity !== null || !saved
  return (
    <>
      <fieldset className={styles.form} disabled={isWaiting}>
        <legend>Personality · {personality}</legend>
        <div className={styles.presets}>
          {CommunicationPresets.map(({ name, description, values }) => (
            <ChoiceCard
              key={name}
              title={name}
              description={description}
              isChosen={name === personality}
              onChoose={() => change({ ...edit, ...values })}
            />
          ))}
        </div>
        <div className={styles.controls}>
          {CommunicationControls.map(({ field, label, options }) => (
            <Picker
              key={field}
              label={label}
              value={edit[field]}
              options={Object.entries(options).map(([value, text]) => ({ value, label: text }))}
              onChange={(value) => change({ ...edit, [field]: value })}
            />
          ))}
        </div>
        <p className={styles.note}>Respectfully question assumptions when warranted.</p>
        <TextArea
          label="Custom preferences"
          value={edit.custom}
          maxLength={2000}
          placeholder="For example: Use short paragraphs and avoid business jargon."
          onChange={(event) => change({ ...edit, custom: event.target.value })}
        />
      </fieldset>
      <div className={styles.actions}>
        <Button
          kind="primary"
          disabled={isWaiting || !isDirty}
          busy={activity === 'saving'}
          onClick={save}
        >
          {activity === 'saving' ? 'Saving…' : 'Save changes'}
        </Button>
        <Button kind="quiet" disabled={isWaiting || !isDirty} onClick={cancel}>
          Cancel
        </Button>
        <Button kind="quiet" disabled={isWaiting} onClick={reset}>
          Reset to defaults
        </Button>
        <p role="status">{status}</p>
      </div>
    </>
  )
}
