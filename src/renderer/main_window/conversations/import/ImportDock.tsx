/*
 * Shows one panel at the foot of the import page and picks it from the state of two stores, the
 * visit's `choice` and the window-long `work`. A click on an import button hands candidates to
 * `work.import`, which sets `progress` and then adds `receipts`, and the panel changes because
 * those values do. Nothing is kept in local state here. The components reach both stores through
 * `useImport`, which throws outside `ImportContext`.
 */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type {
  ImportCandidate,
  ImportLifecycle,
  ImportProgress,
  ImportReceipt,
} from '../../../../shared/records/conversationImports.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { ProgressLine } from '../../shell/elements/ProgressLine.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { conversationPath } from '../conversationPath.ts'
import styles from './ImportDock.module.css'
import { useImport } from './ImportVisit.ts'
import { importCountsText } from './importCountsText.ts'

/** Stands below every view of the page: what would be imported, what is, or what was. */
export function ImportDock() {
  return (
    <section aria-label="Import" className={styles.place}>
      <DockState />
    </section>
  )
}

/**
 * The order of the checks decides what the user can do. Progress comes first, so no second import
 * can be started from here while one runs. A selection hides the receipts of an earlier import,
 * and receipts hide the shared conversation, so its import button gives way to the result.
 */
function DockState() {
  const { choice, work } = useImport()
  const { candidates, selection, shared } = choice.use()
  const { progress, receipts } = work.use()
  // The selection holds only ids. Going through the candidates turns them into what `work.import`
  // needs, in listed order, and an id without a listed candidate counts for nothing.
  const chosen = candidates.filter((one) => selection.has(one.externalConversationId))
  if (progress) return <Progress {...progress} />
  if (chosen.length > 0) return <ChosenConversations chosen={chosen} />
  if (receipts.length > 0) return <Result receipts={receipts} />
  // With no shared conversation this is null and the dock stays empty.
  return shared && <SharedChoice candidate={shared.preview.candidate} />
}

interface FrameProps {
  title: string
  text: string
  children: ReactNode
}

/**
 * Only the two texts are in the status region, so a change of them is announced without the
 * buttons. The title may come from a conversation in a right-to-left script, hence `dir="auto"`.
 */
function Frame({ title, text, children }: FrameProps) {
  return (
    <div className={styles.dock}>
      <div role="status">
        <strong dir="auto">{title}</strong>
        <small>{text}</small>
      </div>
      {children}
    </div>
  )
}

/**
 * For an import begun in this window the numbers span all its batches. With 250 chosen and 30 done
 * in the second batch, `completed` is 100 + 30, so it shows 130/250 and the line stands at 0.52.
 * Cancelling doesn't close this view: it stays until `work` sets `progress` to null.
 */
function Progress({ message, completed, total }: Omit<ImportProgress, 'batchId' | 'phase'>) {
  const { work } = useImport()
  return (
    <div className={styles.dock}>
      <div className={styles.progress}>
        <span>{message}</span>
        <span>
          {completed.toLocaleString()}/{total.toLocaleString()}
        </span>
        <ProgressLine label={message} value={completed / total} />
      </div>
      <Button key="cancel" onClick={() => work.cancel()}>
        Cancel
      </Button>
    </div>
  )
}

/**
 * `preserve` is also what the store starts with, so it is the choice of a user who never touches
 * the picker.
 */
const sourceLifecycles: { value: ImportLifecycle; label: string }[] = [
  { value: 'preserve', label: 'Preserve source' },
  { value: 'active', label: 'Import as active' },
  { value: 'archived', label: 'Import as archived' },
]

/**
 * Expects at least one candidate, and all of one collection, because `work.import` takes the
 * source and container from the first. More than 100 are sent in several batches, yet `work.undo`
 * takes back all of their receipts with one click.
 */
function ChosenConversations({ chosen }: { chosen: ImportCandidate[] }) {
  const { work } = useImport()
  return (
    <Frame
      title={countLabel(chosen.length, 'conversation')}
      text="One batch with one recoverable undo action."
    >
      <Lifecycle options={sourceLifecycles} />
      <Button kind="primary" onClick={() => work.import(chosen)}>
        Import or update
      </Button>
    </Frame>
  )
}

/**
 * Has the same values as the list above under other words, so `Lifecycle` can take either.
 */
const sharedLifecycles: typeof sourceLifecycles = [
  { value: 'preserve', label: 'Use source state (active)' },
  { value: 'active', label: 'Force active' },
  { value: 'archived', label: 'Import as archived' },
]

function SharedChoice({ candidate }: { candidate: ImportCandidate }) {
  const { work } = useImport()
  // Affects the words on the button and nothing else: the click makes the same call for a
  // `current` conversation as for a `not-imported` one.
  const isNew = ['not-imported', 'partial'].includes(candidate.importState)
  return (
    <Frame
      title={candidate.title}
      text="The shared URL will not be stored in receipts or conversation provenance."
    >
      <Lifecycle options={sharedLifecycles} />
      <Button kind="primary" onClick={() => work.import([candidate])}>
        {isNew ? 'Import conversation' : 'Import or update'}
      </Button>
    </Frame>
  )
}

/**
 * Both panels write to the same field of `work`, so a state picked for a shared conversation also
 * stands for the next selection. It outlasts the visit and is reset when the workspace changes. An
 * import reads it once at its start, so a later choice leaves batches under way as they are.
 */
function Lifecycle({ options }: { options: typeof sourceLifecycles }) {
  const { work } = useImport()
  // Selecting the one field spares the picker a render at each step of progress.
  const lifecycle = work.use((state) => state.lifecycle)
  return (
    <Picker
      className={styles.lifecycle}
      label="Imported conversation state"
      hiddenLabel
      options={options}
      value={lifecycle}
      onChange={(next) => work.chooseLifecycle(next)}
    />
  )
}

function Result({ receipts }: { receipts: ImportReceipt[] }) {
  const { choice, work } = useImport()
  const isShared = choice.use((state) => state.shared !== null)
  // Stays true until the last receipt has been handled, so the button can't start a second undo in
  // between.
  const isUndoing = work.use((state) => state.isUndoing)
  const navigate = useNavigate()
  // Finds the first conversation that can still be opened. If the second of two batches has been
  // undone, its items drop out and one of the first batch is taken. The `!` at the navigation
  // below rests on this null check.
  const imported = receipts
    // What was taken back lies in the trash.
    .flatMap(({ items, undoneAt }) => (undoneAt ? [] : items))
    .find(({ conversationId }) => conversationId !== null)
  // Undo is offered while at least one receipt allows it. When an undo fails halfway, the batches
  // already taken back have `undoAvailable` set to false, so another click goes on with the rest.
  return (
    <Frame
      title={isShared ? 'Import complete' : 'Batch complete'}
      text={importCountsText(receipts, 'current')}
    >
      {imported && (
        <Button onClick={() => navigate(conversationPath(imported.conversationId!))}>
          Open conversation
        </Button>
      )}
      {receipts.some(({ undoAvailable }) => undoAvailable) && (
        <Button key="undo" busy={isUndoing} disabled={isUndoing} onClick={() => work.undo()}>
          {isShared ? 'Undo import' : 'Undo batch'}
        </Button>
      )}
    </Frame>
  )
}
