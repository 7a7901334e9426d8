/*
 * Offers a one-line form for a new task, whose fields depend on the chosen type. What is typed is
 * kept in a store at module level, not in the component, so closing the form loses nothing and all
 * instances share one draft. On submit the draft is turned into a full record and sent; only when
 * that succeeds is the draft emptied and the owner told.
 */
import type { FormEvent } from 'react'
import { create } from 'zustand'
import type {
  NewObligation,
  ObligationScope,
  ObligationView,
} from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { onEscape } from '../../shell/elements/onEscape.ts'
import { Picker } from '../../shell/elements/Picker.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import styles from './QuickAddTask.module.css'

interface Props {
  /** The day for which it is planned. */
  localDate: string
  /**
   * Gets the task as the bridge returned it, after the draft has been emptied.
   */
  onAdded: (task: ObligationView) => void
  onClose: () => void
}

/**
 * The order counts: the first type still on offer is the fallback when the chosen one isn't
 * offered.
 */
const scopes: { value: ObligationScope; label: string }[] = [
  { value: 'personal', label: 'Personal' },
  { value: 'project', label: 'Project' },
  { value: 'interpersonal', label: 'Interpersonal' },
]

/**
 * Self-assigned is no choice here, as `buildTask` sets it for the other two types. The literal
 * types kept by `as const` feed the type below.
 */
const directions = [
  { value: 'owed_by_user', label: 'You owe' },
  { value: 'owed_to_user', label: 'Owed to you' },
] as const
type OwedDirection = (typeof directions)[number]['value']

interface Draft {
  text: string
  scope: ObligationScope
  /** The person or the project. */
  name: string
  direction: OwedDirection
}

/**
 * Both the start and the reset value. The store merges what it is given into its state, so a reset
 * clears just the fields listed here; a new draft field needs its entry too.
 */
const nothingTyped: Draft = { text: '', scope: 'personal', name: '', direction: 'owed_by_user' }

/** Outlives the form: who looks something up meanwhile finds the words again. */
const useDraft = create<Draft>()(() => nothingTyped)

/** A new task in one line, and who or what it is for. */
export function QuickAddTask({ localDate, onAdded, onClose }: Props) {
  const { value: preferences } = useRefreshed(
    'task-preferences',
    BridgeClient.obligationPreferences,
  )
  // Only an explicit false or true decides. While the preferences aren't read, or lack a type,
  // that type is offered.
  const offered = scopes.filter(({ value }) => preferences?.[value] ?? true)
  const { text, scope: chosenScope, name, direction } = useDraft()
  const { run, running, failure } = useAction<'add'>()
  const isOffered = offered.some(({ value }) => value === chosenScope)
  // The draft keeps the user's choice, and only the type in use is corrected. With 'personal'
  // chosen but switched off, 'project' is used if it is offered; should 'personal' come back, the
  // choice holds again. With nothing on offer it is 'personal'.
  const scope = isOffered ? chosenScope : (offered[0]?.value ?? 'personal')

  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const task = buildTask(text, scope, name, direction, localDate)
    run(
      'add',
      async () => {
        const { obligation } = await BridgeClient.createObligation(task)
        // Reached only after the task was created. If the request fails, the words stay in the
        // form for another try.
        useDraft.setState(nothingTyped)
        onAdded(obligation)
      },
      (error) => describeBridgeError(error, 'Task was not added.'),
    )
  }
  return (
    <form className={styles.form} onSubmit={add} onKeyDown={onEscape(onClose)}>
      <TextField
        label="Task"
        hiddenLabel
        placeholder="Add a task"
        className={styles.text}
        required
        maxLength={500}
        autoFocus
        value={text}
        onChange={({ target }) => useDraft.setState({ text: target.value })}
      />
      <Picker
        label="Task type"
        hiddenLabel
        options={offered}
        value={scope}
        onChange={(value) => useDraft.setState({ scope: value })}
      />
      {scope !== 'personal' && (
        <TextField
          label={scope === 'project' ? 'Project' : 'Person'}
          hiddenLabel
          placeholder={scope === 'project' ? 'Project' : 'Person'}
          className={styles.name}
          required
          maxLength={200}
          value={name}
          onChange={({ target }) => useDraft.setState({ name: target.value })}
        />
      )}
      {scope === 'interpersonal' && (
        <Picker
          label="Direction"
          hiddenLabel
          options={directions}
          value={direction}
          onChange={(value) => useDraft.setState({ direction: value })}
        />
      )}
      <Button type="submit" disabled={running !== null}>
        {running ? 'Adding…' : 'Add'}
      </Button>
      {failure && (
        <Notice tone="danger" className={styles.failure}>
          {failure}
        </Notice>
      )}
    </form>
  )
}

/**
 * Fills each field that the form doesn't show, so that a name left over from another type does no
 * harm: for 'personal' it is dropped. For 'project' with the name 'Garden', the project is
 * labelled 'Garden', the counterparty is null and the direction 'self_assigned', whatever the
 * draft's direction says.
 */
function buildTask(
  text: string,
  scope: ObligationScope,
  name: string,
  direction: OwedDirection,
  scheduledFor: string,
): NewObligation {
  // The fixed locale makes the key the same on every machine; under Turkish rules 'Ida' would
  // become 'ıda' instead of 'ida'.
  const person = {
    displayName: name,
    identityKeys: [name.toLocaleLowerCase('en-US')],
    personDocumentId: null,
  }
  return {
    text,
    scope,
    direction: scope === 'interpersonal' ? direction : 'self_assigned',
    counterparty: scope === 'interpersonal' ? person : null,
    project: scope === 'project' ? { label: name, documentId: null } : null,
    due: null,
    scheduledFor,
  }
}
