/*
 * Shows a checkbox for each kind of task and passes every change straight to `choose`, without a
 * save button.
 */
import { Checkbox } from '../elements/Checkbox.tsx'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import styles from './settings.module.css'
import { useTaskPreferences } from './useTaskPreferences.ts'

/**
 * The first of each pair is both the key in `preferences` and the argument of `choose`; the second
 * is the label.
 */
const scopes = [
  ['interpersonal', 'Interpersonal'],
  ['personal', 'Personal'],
  ['project', 'Project'],
] as const

/** The kinds of tasks that get onto the list. */
export function TasksSection() {
  // Without preferences the boxes show as ticked. `??` replaces only a missing value, so a stored
  // `false` stays unticked.
  const { preferences, isBusy, failure, choose } = useTaskPreferences()
  return (
    <SettingsSection title="Tasks" summary="Captured task types" anchor="tasks">
      {scopes.map(([scope, label]) => (
        <Checkbox
          key={scope}
          label={label}
          checked={preferences?.[scope] ?? true}
          disabled={isBusy}
          onChange={({ target }) => choose(scope, target.checked)}
        />
      ))}
      <p className={styles.note}>Existing tasks stay saved.</p>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </SettingsSection>
  )
}
