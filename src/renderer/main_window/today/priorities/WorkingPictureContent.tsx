/*
 * Shows the priorities of a working picture with what they rest on, lets the user change them or
 * add one, and opens prepared results below the list. The list and the editor take turns in the
 * same place, depending on whether there is an edit. Opening and saving share one `useAction`, so
 * a failure of either appears in the same notice. Evidence and prepared results are both handed up
 * as functions that read, and both end in the same opened region. A saved picture goes to the
 * parent through `onChanged`; no copy of it is kept here.
 */
import { ArrowRight, Pencil, Plus, X } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type {
  PictureResult,
  Priority,
  WorkingPicture,
} from '../../../../shared/records/workingPicture.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { stepErrorMessage } from '../../shell/client/bridgeErrors.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { showWhole } from '../../shell/elements/showWhole.ts'
import { useFocusReturn } from '../../shell/elements/useFocusReturn.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useAction } from '../../shell/state/useAction.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { type OpenedResult, openPictureResult } from './openPictureResult.ts'
import { PriorityEditor } from './PriorityEditor.tsx'
import { readableEvidence } from './readableEvidence.ts'
import { type PriorityEdit, usePriorityEdit } from './usePriorityEdit.ts'
import styles from './WorkingPictureContent.module.css'

interface Props {
  picture: WorkingPicture
  /**
   * Gets the picture that a successful save returned, not what the user is still typing.
   */
  onChanged: (picture: WorkingPicture) => void
  /** Says what to do while there are no priorities. */
  showEmptyState?: boolean
  /** `proof` shows only what was found, with the words that it rests on. */
  presentation?: 'review' | 'proof'
}

/**
 * With two priorities "Add priority" is offered, with three it is not. The list itself shows
 * however many the picture holds.
 */
const mostPriorities = 3

/** The user's priorities with what they rest on, which can be corrected here. */
export function WorkingPictureContent({
  picture,
  onChanged,
  showEmptyState = true,
  presentation = 'review',
}: Props) {
  const { priorities, results, stale } = picture
  // This lives in a store outside the component, so there may be a draft on the very first render,
  // and then the editor is open at once.
  const [edit, setEdit] = usePriorityEdit()
  const [opened, setOpened] = useState<OpenedResult | null>(null)
  // `running` names the action under way, so that opening a source doesn't make the editor look as
  // if it were saving.
  const { run, running, failure, setFailure } = useAction<'open' | 'save'>()

  // Takes a function that reads rather than its result, so that the reading happens inside the
  // action and a rejection becomes the notice. `setOpened` is reached only after a successful
  // read, so a failed one leaves the text that was open in place.
  const open = (read: () => Promise<OpenedResult>) =>
    run('open', async () => setOpened(await read()), stepErrorMessage)
  // Opens the editor with an edit, or closes it with null. An earlier failure is cleared first, so
  // that it doesn't stand above an editor it has nothing to do with. Typing goes directly to
  // `setEdit` instead and leaves the message of a failed save alone.
  const begin = (next: PriorityEdit | null) => {
    setFailure(null)
    setEdit(next)
  }
  // `onSaved` runs only once the bridge has answered. If the save is rejected, the edit stays in
  // the store, so the user's words are kept and can be sent again.
  const save = (changed: PriorityEdit) =>
    run('save', async () => onSaved(await savePriorities(changed)), stepErrorMessage)
  // Hands on the picture from the answer, because its revision is the one that the next edit has
  // to begin with.
  const onSaved = (saved: WorkingPicture) => {
    setEdit(null)
    onChanged(saved)
  }

  // The `proof` presentation leaves out the summary and "Add priority" and adds quotes. "Edit
  // priorities" is there in both.
  const isReview = presentation === 'review'
  const hasAny = priorities.length > 0
  // With `||` an empty summary also falls back to the responsibilities. If both are empty, no
  // paragraph is drawn.
  const summary = picture.summary || picture.responsibilities
  return (
    <div className={styles.content}>
      {isReview && (showEmptyState || hasAny) && summary && (
        <p className={styles.summary} dir="auto">
          {summary}
        </p>
      )}
      {stale && showEmptyState && (
        <p className={styles.hint}>Your information changed. Refresh your priorities.</p>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
      {edit ? (
        <PriorityEditor
          edit={edit}
          isSaving={running === 'save'}
          onChange={setEdit}
          onSave={() => save(edit)}
          onCancel={() => begin(null)}
        />
      ) : (
        <>
          {hasAny && (
            <ol className={styles.priorities}>
              {priorities.map((priority, index) => (
                <PriorityItem
                  key={priority.id}
                  number={index + 1}
                  priority={priority}
                  picture={picture}
                  withQuote={!isReview}
                  onOpen={open}
                />
              ))}
            </ol>
          )}
          {!hasAny && showEmptyState && (
            <p className={styles.hint}>
              {picture.missingContext || 'Add one concrete priority or source to prepare your day.'}
            </p>
          )}
          <div className={styles.actions}>
            {hasAny && (
              <Button
                small
                icon={<Pencil size={15} aria-hidden />}
                onClick={() => begin({ revision: picture.revision, isAdding: false, priorities })}
              >
                Edit priorities
              </Button>
            )}
            {isReview && priorities.length < mostPriorities && (
              <Button
                small
                icon={<Plus size={15} aria-hidden />}
                onClick={() => begin(newPriority(picture))}
              >
                Add priority
              </Button>
            )}
          </div>
        </>
      )}
      {results.length > 0 && (
        <section className={styles.results}>
          <h3>Prepared for you</h3>
          <ul>
            {results.map((result) => (
              <li key={`${result.kind} ${result.id}`}>
                <ResultButton result={result} onOpen={open} />
              </li>
            ))}
          </ul>
        </section>
      )}
      {opened && <OpenResult {...opened} onClose={() => setOpened(null)} />}
    </div>
  )
}

interface ItemProps {
  /**
   * Counts from one. It is hidden from screen readers, since the surrounding `ol` already conveys
   * the order.
   */
  number: number
  priority: Priority
  /**
   * The whole picture is needed: the titles of the evidence are looked up in it, and its revision
   * goes along when evidence is read.
   */
  picture: WorkingPicture
  withQuote: boolean
  /**
   * Gets the reading function uncalled, so that the owner of the list can run it as an action and
   * show its failure.
   */
  onOpen: (read: () => Promise<OpenedResult>) => void
}

function PriorityItem({ number, priority, picture, withQuote, onOpen }: ItemProps) {
  const { title, reason, nextAction, evidenceIds, origin, pinned, grounding } = priority
  const format = useTimeFormat()
  // Only the first grounding is quoted. Without any, or when quotes aren't wanted, this is falsy
  // and the figure is left out.
  const proof = withQuote && grounding?.[0]
  // The fallback serves both an id that the picture's evidence doesn't hold and evidence with an
  // empty title.
  const titleOf = (id: string) =>
    picture.evidence.find((evidence) => evidence.id === id)?.title || 'What you’ve shared'
  // Asks for the evidence as of the revision on screen. The lines are joined with an empty line
  // because Markdown would run them together otherwise: `numbers` and `Odense` become two
  // paragraphs.
  const readEvidence = async (id: string) => {
    const { title, text } = await BridgeClient.workingPictureEvidence(id, picture.revision)
    return { title: title || titleOf(id), body: readableEvidence(text, format).join('\n\n') }
  }
  return (
    <li>
      <span className={styles.number} aria-hidden>
        {number}
      </span>
      <div dir="auto">
        <h3>{title}</h3>
        {reason && <p className={styles.reason}>{reason}</p>}
        <p className={styles.next}>
          <ArrowRight size={15} aria-hidden />
          <span>
            <span className="visuallyHidden">Next action: </span>
            {nextAction}
          </span>
        </p>
        {proof && (
          <figure className={styles.proof}>
            <blockquote>{readableEvidence(proof.quote, format).join(' · ')}</blockquote>
            <figcaption>{titleOf(proof.evidenceId)}</figcaption>
          </figure>
        )}
        <Disclosure
          className={styles.sources}
          title={origin === 'user' || pinned ? 'Your priority' : 'Based on your sources'}
        >
          <ul>
            {evidenceIds.map((id) => (
              <li key={id}>
                <button type="button" onClick={() => onOpen(() => readEvidence(id))}>
                  {titleOf(id)}
                </button>
              </li>
            ))}
          </ul>
        </Disclosure>
      </div>
    </li>
  )
}

/**
 * Nothing is read until the click. Any kind other than `briefing` is labelled a commitment, the
 * same division that `openPictureResult` makes when it chooses where to read.
 */
function ResultButton({ result, onOpen }: { result: PictureResult; onOpen: ItemProps['onOpen'] }) {
  return (
    <button type="button" onClick={() => onOpen(() => openPictureResult(result))}>
      <small>{result.kind === 'briefing' ? 'Meeting brief' : 'Commitment'}</small>
      <strong dir="auto">{result.title}</strong>
      <span className={styles.open}>Open →</span>
    </button>
  )
}

/**
 * Stays mounted when another text is opened while one is showing, so the effect below depends on
 * the title to move the focus again.
 */
function OpenResult({ title, body, onClose }: OpenedResult & { onClose: () => void }): ReactNode {
  const region = useRef<HTMLElement>(null)
  useFocusReturn(region, title)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is shown from its beginning.
  useLayoutEffect(() => {
    // The section can take focus only because of its `tabIndex` of -1. The browser's own scrolling
    // is held back, as `showWhole` takes care of the position next. The ref is set by then, since
    // layout effects run after the DOM was updated.
    region.current!.focus({ preventScroll: true })
    showWhole(region.current)
  }, [title])
  return (
    <section ref={region} tabIndex={-1} aria-label={title} className={styles.opened}>
      <header>
        <h3 dir="auto">{title}</h3>
        <IconButton label="Close result" icon={<X size={18} />} onClick={onClose} />
      </header>
      <MarkdownView markdown={body} />
    </section>
  )
}

/**
 * The edit holds the new priority alone, not the ones that exist, so it must be saved as an
 * addition and not as the whole list. Only its title and next action are sent; the other fields
 * make it a complete `Priority` for the editor.
 */
const newPriority = ({ revision, noteId }: WorkingPicture): PriorityEdit => ({
  revision,
  isAdding: true,
  priorities: [
    {
      id: crypto.randomUUID(),
      title: '',
      nextAction: '',
      reason: 'Your stated priority',
      evidenceIds: [noteId],
      origin: 'user',
      pinned: true,
    },
  ],
})

/**
 * An addition goes out as a title and a next action. An edit goes out as the whole list, with the
 * revision that was noted when the editor opened, even if a newer picture has arrived since.
 */
function savePriorities({ revision, isAdding, priorities }: PriorityEdit) {
  const { title, nextAction } = priorities.at(-1)!
  return isAdding
    ? BridgeClient.addWorkingPriority({ title, nextAction })
    : BridgeClient.editWorkingPicture({ expectedRevision: revision, priorities })
}
