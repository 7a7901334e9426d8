/*
 * Shows a routine with its steps and recent runs, and lets the user edit its schedule and refresh
 * settings. The form works on a copy of four preference fields taken when the dialog opens, and
 * nothing is sent until it is submitted. Saving compares the copy with that first preference,
 * sends the fields that differ, hands the answer to onSaved and then closes. While a save runs,
 * the fields, the run list and the ways to close are disabled.
 */
import { Bot } from 'lucide-react'
import { useId, useState } from 'react'
import { useNavigate } from 'react-router'
import type {
  RoutineDefinition,
  RoutinePreference,
  RoutinePreferencePatch,
} from '../../../../shared/records/routines.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useAction } from '../../shell/state/useAction.ts'
import styles from './RoutineDetailDialog.module.css'
import { RoutineRecentRuns } from './RoutineRecentRuns.tsx'
import { ScheduleFields } from './ScheduleFields.tsx'

interface Props {
  definition: RoutineDefinition
  preference: RoutinePreference
  onSaved: (preference: RoutinePreference) => void
  onOpenRun: (occurrenceId: string) => void
  onClose: () => void
}

/** What a routine does, when, and what became of its last runs. */
export function RoutineDetailDialog({
  definition,
  preference,
  onSaved,
  onOpenRun,
  onClose,
}: Props) {
  const navigate = useNavigate()
  // The Save button sits in the footer, outside the form element, and submits it through this id.
  const formId = useId()
  /** As it was when the dialog opened: what others change meanwhile is left to them. */
  const [before] = useState(preference)
  // Set once from the first preference, so a later preference prop doesn't overwrite the user's
  // edits.
  const [edited, setEdited] = useState(() => editable(preference))
  const { run, running, failure } = useAction()
  const isSaving = running !== null
  const { id, title, summary, steps } = definition
  // Only these two routines offer the adaptiveRefresh checkbox. For others the value stays as it
  // was and so isn't sent.
  const isKeptFresh = id === 'calendar-refresh' || id === 'email-triage'

  const save = () =>
    run('save', async (signal) => {
      const changes = changedFields(before, edited)
      // If nothing was changed, the request holds just the routineId. A rejected request skips
      // both onSaved and onClose, so the dialog stays open with the edits.
      onSaved(await BridgeClient.updateRoutinePreference({ routineId: id, ...changes }))
      // onSaved comes before this check, because the update has gone through even if the action
      // was aborted meanwhile; only closing is skipped then.
      if (!signal.aborted) onClose()
    })
  // Gives a checkbox its value and handler for one field, leaving the other edits as they are.
  const check = (name: 'catchUpOnStartup' | 'catchUpOnResume' | 'adaptiveRefresh') => ({
    checked: edited[name],
    onChange: ({ target }: { target: HTMLInputElement }) =>
      setEdited({ ...edited, [name]: target.checked }),
  })

  return (
    <AppDialog ariaLabel={title} closeDisabled={isSaving} onRequestClose={onClose}>
      <DialogHeader
        title={title}
        closeLabel="Close routine details"
        closeDisabled={isSaving}
        onClose={onClose}
      />
      <DialogBody>
        <div className={styles.about}>
          <p>{summary}</p>
          <ol>
            {steps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
          <Button
            small
            icon={<Bot size={16} aria-hidden />}
            aria-label={`AI settings for ${title}`}
            onClick={() => navigate(`${AppRoutes.settings}?section=ai&routine=${id}`)}
          >
            AI settings
          </Button>
        </div>
        <form
          id={formId}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault()
            save()
          }}
        >
          <fieldset disabled={isSaving} className={styles.form}>
            <h3>Schedule</h3>
            <ScheduleFields
              schedule={edited.schedule}
              disabled={isSaving}
              onChange={(schedule) => setEdited({ ...edited, schedule })}
            />
            <div>
              {isKeptFresh && (
                <Checkbox
                  label="Keep data fresh when needed"
                  description="Refresh quietly while you’re using Tavrin or preparing for a meeting."
                  {...check('adaptiveRefresh')}
                />
              )}
              <Checkbox label="Catch up after startup" {...check('catchUpOnStartup')} />
              <Checkbox label="Catch up after sleep" {...check('catchUpOnResume')} />
            </div>
          </fieldset>
        </form>
        <RoutineRecentRuns routineId={id} disabled={isSaving} onOpenRun={onOpenRun} />
        {failure && <Notice tone="danger">{failure}</Notice>}
      </DialogBody>
      <DialogFooter>
        <Button disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
        <Button kind="primary" type="submit" form={formId} busy={isSaving} disabled={isSaving}>
          {isSaving ? 'Saving…' : 'Save'}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}

type Edited = Required<
  Pick<
    RoutinePreferencePatch,
    'schedule' | 'catchUpOnStartup' | 'catchUpOnResume' | 'adaptiveRefresh'
  >
>

/**
 * Picks the fields by name, so whatever else a preference holds can't end up in a patch.
 */
function editable(preference: RoutinePreference): Edited {
  const { schedule, catchUpOnStartup, catchUpOnResume, adaptiveRefresh } = preference
  return { schedule, catchUpOnStartup, catchUpOnResume, adaptiveRefresh }
}

/** Only what the user has changed is saved. */
function changedFields(before: RoutinePreference, edited: Edited): RoutinePreferencePatch {
  // Compared as JSON, since a new object with equal contents would differ by identity. Turning
  // catchUpOnStartup from true to false and leaving the rest gives { catchUpOnStartup: false };
  // turning it back again gives an empty patch.
  const changed = Object.entries(edited).filter(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name as keyof Edited]),
  )
  return Object.fromEntries(changed)
}
