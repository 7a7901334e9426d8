/*
 * Shows one activity with a "Use default" checkbox and, while it has a profile of its own, the
 * fields to change that profile. The row itself keeps no state: `profile` comes in, every change
 * goes out through `onChange`, and the parent hands back the result.
 */
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import type { RunProfile } from '../../../../../shared/records/runProfiles.ts'
import { Checkbox } from '../../elements/Checkbox.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { ModelSettingsFields } from '../ModelSettingsFields.tsx'
import styles from './AiSettingsSection.module.css'

interface Props {
  id?: string
  title: string
  /** Null while the activity uses what it inherits. */
  profile: RunProfile | null
  /**
   * What is in force while `profile` is null; the note names its provider.
   */
  inherited: RunProfile
  open?: boolean
  disabled: boolean
  onChange: (profile: RunProfile | null) => void
}

/** One activity, which may have an AI of its own. */
export function AiProfileOverrideRow({
  id,
  title,
  profile,
  inherited,
  open,
  disabled,
  onChange,
}: Props) {
  // Unchecking the box hands over `inherited` itself, so a new override starts out equal to what
  // the activity used before. It is an override from then on, even if no field is changed.
  return (
    <Disclosure
      id={id}
      title={title}
      open={open}
      note={
        profile
          ? providerDisplayName(profile.providerId)
          : `Use default · ${providerDisplayName(inherited.providerId)}`
      }
    >
      {() => (
        <div className={styles.override}>
          <Checkbox
            label="Use default"
            aria-label={`Use default for ${title}`}
            checked={profile === null}
            disabled={disabled}
            onChange={(event) => onChange(event.target.checked ? null : inherited)}
          />
          {profile && (
            <ModelSettingsFields
              label={title}
              profile={profile}
              offerSwitchAll={false}
              disabled={disabled}
              onChange={onChange}
            />
          )}
        </div>
      )}
    </Disclosure>
  )
}
