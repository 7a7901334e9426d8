/*
 * Draws a button that names the provider, model and reasoning level in use, and a popover in which
 * each can be changed. All it shows is derived at each render from the profile and catalog in
 * aiChoice; no choice is held here. Each control hands aiChoice.choose a whole profile: a new
 * provider starts from defaultRunProfile, a model goes through withModel, and a reasoning level
 * replaces one field of the current profile.
 */
import { ChevronDown } from 'lucide-react'
import { useId } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import { defaultRunProfile } from '../../../../shared/records/runProfiles.ts'
import { reasoningOptions, selectedModel } from '../../shell/ai/modelChoices.ts'
import { ProviderSelect } from '../../shell/ai/ProviderSelect.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { Popover } from '../../shell/elements/Popover.tsx'
import { StatusPill } from '../../shell/elements/StatusPill.tsx'
import { useConversations } from '../ConversationController.ts'
import styles from './ModelReasoningPicker.module.css'
import { withModel } from './modelChoices.ts'

/**
 * Stands first in the reasoning picker, and is selected while the profile's reasoning option is
 * not among those offered.
 */
const automatic = { value: '', label: 'Automatic' }

/** Which AI answers the next message, and how much it thinks. */
export function ModelReasoningPicker({ disabled }: { disabled: boolean }) {
  const { aiChoice } = useConversations()
  const { profile, models: catalog, isReading } = aiChoice.use()
  const { providerId, modelId, reasoningOptionId } = profile
  // When no model is found, the button reads Automatic even if modelId is set, whereas the
  // Automatic entry is checked only for a modelId of null.
  const model = selectedModel(catalog, modelId)
  // An empty list leaves out the whole reasoning picker.
  const reasoning = reasoningOptions(catalog, modelId)
  // An id that is not on offer finds nothing, but stays in the profile until another choice is
  // made. The button then drops the third part: "P · M · High" becomes "P · M", as filter(Boolean)
  // removes what is undefined.
  const option = reasoning.find(({ id }) => id === reasoningOptionId)

  // Without a catalog only the Automatic entry is listed, with the loading line below it while
  // models are read. A later read with a catalog at hand shows no such line.
  return (
    <Popover
      label="Model and reasoning"
      className={styles.panel}
      renderButton={(button) => (
        <button type="button" className={styles.button} disabled={disabled} {...button}>
          {[providerDisplayName(providerId), model?.displayName ?? 'Automatic', option?.displayName]
            .filter(Boolean)
            .join(' · ')}
          <ChevronDown size={14} aria-hidden />
        </button>
      )}
    >
      <header className={styles.head}>
        <strong>{catalog?.providerDisplayName ?? 'AI provider'}</strong>
        <span>For this conversation</span>
        {catalog?.status === 'unavailable' && (
          <StatusPill tone="warning">Discovery unavailable</StatusPill>
        )}
      </header>
      <ProviderSelect
        value={providerId}
        onChange={(next) => aiChoice.choose(defaultRunProfile(next))}
      />
      <fieldset className={styles.models}>
        <legend className="visuallyHidden">Model</legend>
        <ModelOption
          name="Automatic"
          description="Use the active provider’s current default."
          isChosen={modelId === null}
          onChoose={() => aiChoice.choose(withModel(profile, catalog, null))}
        />
        {catalog?.models.map(({ id, displayName, description }) => (
          <ModelOption
            key={id}
            name={displayName}
            description={description}
            isChosen={id === model?.id}
            onChoose={() => aiChoice.choose(withModel(profile, catalog, id))}
          />
        ))}
        {!catalog && isReading && <p role="status">Loading models…</p>}
      </fieldset>
      {reasoning.length > 0 && (
        <Picker
          label="Reasoning"
          hint={`Available ${model ? `for ${model.displayName}` : 'with the provider default'}`}
          options={[
            automatic,
            ...reasoning.map(({ id, displayName }) => ({ value: id, label: displayName })),
          ]}
          value={option?.id ?? automatic.value}
          onChange={(next) => aiChoice.choose({ ...profile, reasoningOptionId: next || null })}
        />
      )}
      {catalog?.message && <p className={styles.message}>{catalog.message}</p>}
    </Popover>
  )
}

interface OptionProps {
  name: string
  description: string
  /**
   * The radio is controlled by this, so a click shows only once aiChoice has taken the new
   * profile.
   */
  isChosen: boolean
  onChoose: () => void
}

/**
 * The shared name "model" makes one radio group of all entries, so the arrow keys move between
 * them.
 */
function ModelOption({ name, description, isChosen, onChoose }: OptionProps) {
  const id = useId()
  return (
    <label className={styles.model}>
      <input
        type="radio"
        name="model"
        className="visuallyHidden"
        aria-describedby={id}
        checked={isChosen}
        onChange={onChoose}
      />
      <strong>{name}</strong>
      <small id={id}>{description}</small>
    </label>
  )
}
