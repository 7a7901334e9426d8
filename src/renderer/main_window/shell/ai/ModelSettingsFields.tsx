/*
 * Lets the user pick provider, model and thinking effort for one piece of work. It keeps no copy
 * of the profile: each choice goes out through onChange as a whole new profile, and the parent
 * passes it back in. The choices depend on each other from top to bottom, so changing one resets
 * those below it. The catalog of the chosen provider supplies the options for model and effort.
 */
import { defaultRunProfile, type RunProfile } from '../../../../shared/records/runProfiles.ts'
import { Picker } from '../elements/Picker.tsx'
import styles from './ModelSettingsFields.module.css'
import { selectedModel, sharedReasoningOptions } from './modelChoices.ts'
import { ProviderSelect } from './ProviderSelect.tsx'
import { useModelCatalog } from './useModelCatalog.ts'

interface Props {
  profile: RunProfile
  /** Names the work that the profile is for. */
  label: string
  providerLabel?: string
  checkConnection?: boolean
  offerSwitchAll?: boolean
  disabled?: boolean
  /**
   * Gets the complete profile, not just the changed field. A new provider brings its default
   * profile; a new model keeps the provider but sets the effort to null.
   */
  onChange: (profile: RunProfile) => void
}

/** Which AI does some work: provider, model, and how much it thinks. */
export function ModelSettingsFields({
  profile,
  label,
  providerLabel = `${label} provider`,
  checkConnection = true,
  offerSwitchAll = true,
  disabled = false,
  onChange,
}: Props) {
  const { providerId, modelId, reasoningOptionId } = profile
  const { catalog, isLoading } = useModelCatalog(providerId)
  const model = selectedModel(catalog, modelId)
  // With no model chosen, the efforts come from the catalog as a whole. A chosen model that is not
  // found offers none, which leaves Automatic and any effort already stored.
  const reasoning =
    modelId === null ? sharedReasoningOptions(catalog) : (model?.reasoningOptions ?? [])

  return (
    <div className={styles.fields}>
      <ProviderSelect
        value={providerId}
        label={providerLabel}
        checkConnection={checkConnection}
        offerSwitchAll={offerSwitchAll}
        disabled={disabled}
        onChange={(next) => onChange(defaultRunProfile(next))}
      />
      <OptionalChoice
        label="Model"
        ariaLabel={`${label} model`}
        value={model?.id ?? modelId}
        options={catalog?.models ?? []}
        isLoading={isLoading}
        disabled={disabled}
        onChange={(next) => onChange({ ...profile, modelId: next, reasoningOptionId: null })}
      />
      <OptionalChoice
        label="Thinking effort"
        ariaLabel={`${label} thinking effort`}
        value={reasoningOptionId}
        options={reasoning}
        isLoading={isLoading}
        disabled={disabled}
        onChange={(next) => onChange({ ...profile, reasoningOptionId: next })}
      />
      {!isLoading && !catalog && (
        <p className={styles.note}>
          Model options are unavailable. You can use Automatic or check the connection.
        </p>
      )}
    </div>
  )
}

interface ChoiceProps {
  label: string
  ariaLabel: string
  /**
   * Null means that the provider decides.
   */
  value: string | null
  options: readonly { id: string; displayName: string }[]
  isLoading: boolean
  disabled: boolean
  onChange: (value: string | null) => void
}

/** Something that may be left to the provider. What is gone stays chosen until the user changes it. */
function OptionalChoice({ value, options, isLoading, disabled, onChange, ...labels }: ChoiceProps) {
  const known = options.map(({ id, displayName }) => ({ value: id, label: displayName }))
  // Also true while the catalog loads, as options are still empty then. The stored id therefore
  // stays visible in the picker.
  const isGone = value !== null && !known.some((option) => option.value === value)
  // While loading, a stored id such as 'm1' is shown bare; only after that does it read 'm1 ·
  // unavailable'.
  const gone = { value: value ?? '', label: isLoading ? `${value}` : `${value} · unavailable` }
  // The picker works with strings, so null goes in as '' and '' comes back out as null. An option
  // with an empty id would therefore be taken for Automatic.
  return (
    <Picker
      {...labels}
      value={value ?? ''}
      options={[{ value: '', label: 'Automatic' }, ...(isGone ? [gone] : []), ...known]}
      disabled={disabled || isLoading}
      onChange={(next) => onChange(next || null)}
    />
  )
}
