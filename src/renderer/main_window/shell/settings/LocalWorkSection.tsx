/*
 * Shows one checkbox for each local tool permission in the workspace policy and saves every change
 * at once, without a save button. The policy, the busy state and the failure all come from the
 * caller's `settings`.
 */
import { Checkbox } from '../elements/Checkbox.tsx'
import { Notice } from '../elements/Notice.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import styles from './settings.module.css'
import type { usePolicySettings } from './usePolicySettings.ts'

/**
 * The first of each pair is a key of `policy.localTools`; `as const` keeps it a literal type, so
 * that it can index the policy.
 */
const switches = [
  [
    'fileOperationsEnabled',
    'Allow reading, creating, editing, moving, and recoverably deleting local files.',
  ],
  ['commandExecutionEnabled', 'Allow local shell commands in authorized working folders.'],
] as const

/** What the agent may do on this computer. */
export function LocalWorkSection({ settings }: { settings: ReturnType<typeof usePolicySettings> }) {
  const { policy, isBusy, failure, savePolicyChange } = settings
  return (
    <SettingsSection title="Local work" summary="Files and commands">
      <h3 className={styles.heading}>Local tools</h3>
      <p className={styles.note}>
        Let the agent work with authorized folders and run local commands without per-action
        prompts. Changes and commands remain visible in View work.
      </p>
      {switches.map(([name, label]) => (
        <Checkbox
          key={name}
          label={label}
          checked={policy?.localTools[name] ?? true}
          disabled={isBusy}
          onChange={({ target }) => {
            // Without a policy the boxes show as ticked and a click saves nothing. The spread
            // sends the other switch along unchanged.
            if (policy) {
              savePolicyChange({ localTools: { ...policy.localTools, [name]: target.checked } })
            }
          }}
        />
      ))}
      {failure && <Notice tone="danger">{failure}</Notice>}
    </SettingsSection>
  )
}
