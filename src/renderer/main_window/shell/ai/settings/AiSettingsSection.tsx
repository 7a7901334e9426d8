/*
 * Draws the AI part of the settings and turns what the user does into changes of a draft that
 * `useAiSettings` holds. The section chooses between the loading text, the form and a failure
 * notice. The form hands `edit` down to the default fields and the override rows, and submitting
 * it calls `save`; until then edits touch only the draft. The summary reads the saved profiles,
 * while the form reads the draft.
 */
import { useEffect } from 'react'
import type { AiProfiles } from '../../../../../shared/records/aiProfiles.ts'
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { Button } from '../../elements/Button.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { SettingsSection } from '../../elements/SettingsSection.tsx'
import { countLabel } from '../../helpers/countLabel.ts'
import { leadToSetting } from '../../settings/leadToSetting.ts'
import { ProviderConnectionLine } from '../connection/ProviderConnectionLine.tsx'
import { ModelSettingsFields } from '../ModelSettingsFields.tsx'
import { AiProfileOverrideRow } from './AiProfileOverrideRow.tsx'
import styles from './AiSettingsSection.module.css'
import { overridesOf, useAiSettings } from './useAiSettings.ts'

interface Props {
  /** The routine whose row a link leads to. */
  routineId?: string | null
}

/**
 * Everything the hook returns, so that `AiForm` can be given it in one spread.
 */
type Settings = ReturnType<typeof useAiSettings>

/** Which AI does the work of this workspace. */
export function AiSettingsSection({ routineId = null }: Props) {
  const settings = useAiSettings()
  const { saved, draft, failure, refresh } = settings
  // The row of a routine is drawn from the draft, so there is nothing to lead to before one
  // exists. The effect depends on this flag and not on `draft` itself; otherwise each edit would
  // lead the user back to the linked row.
  const isLoaded = draft !== undefined
  useEffect(() => {
    // What `leadToSetting` returns becomes the cleanup of the effect.
    if (routineId && isLoaded) return leadToSetting('settings-ai', rowId(routineId))
  }, [routineId, isLoaded])

  // A failure doesn't take the form away: with a draft the notice stands below it and the user can
  // save again. "Try again" reads the settings anew, and is offered only when there is no draft to
  // show.
  return (
    <SettingsSection title="AI" summary={summarize(saved)} anchor="ai">
      {/* Asks the agents only while somebody looks. */}
      {() => (
        <>
          {draft ? (
            <AiForm {...settings} draft={draft} routineId={routineId} />
          ) : (
            !failure && <p>Loading AI settings…</p>
          )}
          {failure && (
            <Notice
              tone="danger"
              action={
                !draft && (
                  <Button small onClick={refresh}>
                    Try again
                  </Button>
                )
              }
            >
              {failure}
            </Notice>
          )}
        </>
      )}
    </SettingsSection>
  )
}

/**
 * Tells what is saved, so unsaved edits don't show up here. With no model chosen and two overrides
 * the parts are the provider's name, "Automatic" and the label for 2; with no overrides the last
 * part is `false`, which the filter drops before joining.
 */
function summarize(saved: AiProfiles | undefined) {
  if (!saved) return 'Provider, model and connection'
  const { providerId, modelId } = saved.defaultProfile
  const { length } = overridesOf(saved)
  return [
    providerDisplayName(providerId),
    modelId ?? 'Automatic',
    length > 0 && countLabel(length, 'override'),
  ]
    .filter(Boolean)
    .join(' · ')
}

function AiForm({
  draft,
  routineId,
  isDirty,
  isSaving,
  isSaved,
  edit,
  save,
}: Settings & { draft: AiProfiles; routineId: string | null }) {
  const { defaultProfile } = draft
  // `ProviderConnectionLine` has the provider as its key, so choosing another one mounts a new
  // line instead of carrying over the state of the old. In the status text `isSaved` comes first;
  // "Unsaved changes" shows only when nothing was just saved and no save is running.
  return (
    <form
      className={styles.form}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again.
        event.preventDefault()
        save()
      }}
    >
      <ModelSettingsFields
        label="Default AI"
        profile={defaultProfile}
        // The question comes when the new default is saved.
        offerSwitchAll={false}
        disabled={isSaving}
        onChange={(profile) => edit({ defaultProfile: profile })}
      />
      <ProviderConnectionLine
        key={defaultProfile.providerId}
        providerId={defaultProfile.providerId}
      />
      <Disclosure title="Customize by activity" open={routineId !== null}>
        {() => <Overrides draft={draft} routineId={routineId} disabled={isSaving} onEdit={edit} />}
      </Disclosure>
      <div className={styles.save}>
        <Button type="submit" kind="primary" busy={isSaving} disabled={!isDirty || isSaving}>
          {isSaving ? 'Saving…' : 'Save AI settings'}
        </Button>
        <span role="status">
          {isSaved ? 'AI settings saved.' : isDirty && !isSaving && 'Unsaved changes'}
        </span>
      </div>
      <p className={styles.note}>
        Save to apply your changes. You can also apply a changed default to all activities and
        existing conversations. Running and queued work keep their settings.
      </p>
    </form>
  )
}

interface OverridesProps {
  draft: AiProfiles
  routineId: string | null
  disabled: boolean
  /**
   * Takes only the fields that change; the hook merges them over the draft.
   */
  onEdit: (change: Partial<AiProfiles>) => void
}

function Overrides({ draft, routineId: linkedId, disabled, onEdit }: OverridesProps) {
  const { defaultProfile, conversationOverride, backgroundOverride, routines } = draft
  // Gives the full list of routines with a change merged over each. `onEdit` replaces `routines`
  // as a whole, so the untouched ones have to be in it: when one of three changes, the other two
  // are merged with `{}` and keep their profiles.
  const setRoutines = (change: (routine: AiProfiles['routines'][number]) => object) =>
    routines.map((routine) => ({ ...routine, ...change(routine) }))
  // The first two rows inherit the default, but a routine inherits the background override when
  // there is one, and the default only without it. Changing "Background work" therefore also
  // changes what the routines without a profile of their own show.
  return (
    <div className={styles.overrides}>
      <AiProfileOverrideRow
        title="New conversations"
        profile={conversationOverride}
        inherited={defaultProfile}
        disabled={disabled}
        onChange={(profile) => onEdit({ conversationOverride: profile })}
      />
      <AiProfileOverrideRow
        title="Background work"
        profile={backgroundOverride}
        inherited={defaultProfile}
        disabled={disabled}
        onChange={(profile) => onEdit({ backgroundOverride: profile })}
      />
      {routines.map(({ routineId, title, profile }) => (
        <AiProfileOverrideRow
          key={routineId}
          id={rowId(routineId)}
          title={title}
          profile={profile}
          inherited={backgroundOverride ?? defaultProfile}
          open={routineId === linkedId}
          disabled={disabled}
          onChange={(next) =>
            onEdit({
              routines: setRoutines((routine) =>
                routine.routineId === routineId ? { profile: next } : {},
              ),
            })
          }
        />
      ))}
      {overridesOf(draft).length > 0 && (
        <Button
          small
          disabled={disabled}
          onClick={() =>
            onEdit({
              conversationOverride: null,
              backgroundOverride: null,
              routines: setRoutines(() => ({ profile: null })),
            })
          }
        >
          Use default for all activities
        </Button>
      )}
    </div>
  )
}

/**
 * Used both for the row's id and by the effect that leads to it, so the two can't drift apart: the
 * routine `a` has the row `ai-routine-a`.
 */
const rowId = (routineId: string) => `ai-routine-${routineId}`
