/*
 * Lays out the review in three parts: the priorities, the progress of the sources, and a place to
 * add notes and material. Picture, sources and journey live outside; the panel keeps just the note
 * being written and whether the picker is open, and hands changes up or into the shared journey.
 * One status text, drawn from jobs, sources and picture, is shown with the sources and also
 * selects the hint for an empty list. Updating saves the note first and then starts the review
 * again.
 */
import { type ReactNode, useId, useState } from 'react'
import type { SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import type { WorkingPicture } from '../../../../../shared/records/workingPicture.ts'
import { isSetupJobActive } from '../../../../../shared/setup/setupJobStates.ts'
import { WorkingPictureContent } from '../../../today/priorities/WorkingPictureContent.tsx'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { TextArea } from '../../elements/TextArea.tsx'
import { setSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import { ChooseMaterialMenu } from '../sources/ChooseMaterialMenu.tsx'
import { ConversationHistoryPicker } from '../sources/ConversationHistoryPicker.tsx'
import styles from './review.module.css'
import { reviewQuestion } from './reviewQuestion.ts'
import { hasSetupJobFailed } from './setupReviewSummary.ts'

interface Props {
  journey: SetupJourney
  picture: WorkingPicture
  sources: readonly SetupSourceSelection[]
  busy: boolean
  onPicture: (picture: WorkingPicture) => void
  onSources: (sources: SetupSourceSelection[]) => void
  onChoose: (mode: 'files' | 'folders') => void
  /** The rows of the review's steps. */
  progress: ReactNode
}

/** How the review goes, what it has found, and what the user can add to it. */
export function WorkingReviewPanel(props: Props) {
  const { journey, picture, sources, busy, onPicture, onSources, onChoose, progress } = props
  // An action is named 'update' or by the id of the source being removed, which is how a row knows
  // that its own removal is running.
  const { run, running, failure } = useAction<string>()
  const [note, setNote] = useState('')
  const [isPicking, setPicking] = useState(false)
  const ids = useId()
  // A stale picture still counts here, so its priorities keep their heading, though statusOf does
  // not call them ready.
  const hasAny = picture.priorities.length > 0
  const isUpdating = running === 'update'
  // Removing a source does not lock the panel; it disables the button of that row alone. An
  // update, or an action of the parent, locks the tools and the rows.
  const isLocked = busy || isUpdating
  const status = statusOf(journey, sources, picture)

  const update = () =>
    run(
      'update',
      async () => {
        // The note goes first, so that it is saved before the review and the picture are renewed.
        // It is cleared right after saving; if a later step fails, another try does not add it
        // twice. Trimming only tests for a blank note, and the text is sent as typed.
        if (note.trim()) {
          onPicture(await BridgeClient.addWorkingContext(note))
          setNote('')
        }
        // The journey is stored before the picture is refreshed, so a failing refresh still leaves
        // the restarted review on display.
        setSetupJourney(await BridgeClient.startSetupLearning(true))
        await BridgeClient.refreshWorkingPicture()
      },
      stepErrorMessage,
    )
  // The bridge answers with the list that remains, which replaces the old one as a whole.
  const remove = (id: string) =>
    run(id, async () => onSources(await BridgeClient.removeSetupSource(id)), stepErrorMessage)

  return (
    <>
      <section className={styles.part} aria-labelledby={`${ids}-priorities`}>
        <h2 id={`${ids}-priorities`}>{hasAny ? 'Your priorities' : 'Start with a priority'}</h2>
        <WorkingPictureContent picture={picture} onChanged={onPicture} showEmptyState={false} />
        {!hasAny && <p className={styles.muted}>{hintOf(status, picture)}</p>}
      </section>

      <section className={styles.part} aria-label="Source progress">
        <h2>Your sources</h2>
        <p role="status" className={styles.muted}>
          {status}
        </p>
        <ul className={styles.jobs}>{progress}</ul>
        {!journey.jobs.some(({ kind }) => /^(email|calendar)/.test(kind)) && (
          <p className={styles.muted}>
            No email or calendar review has started. Add a note below, or review your connections in
            Settings.
          </p>
        )}
      </section>

      <section className={styles.part} aria-labelledby={`${ids}-note`}>
        <h2 id={`${ids}-note`}>{hasAny ? 'What else should I know?' : 'Tell me what matters'}</h2>
        <TextArea
          label={reviewQuestion(picture)}
          rows={3}
          maxLength={12_000}
          placeholder="Describe a priority, answer the question, or paste a message."
          value={note}
          onChange={({ target }) => setNote(target.value)}
        />
        {picture.responsibilities && (
          <Disclosure title="What you’ve shared" className={styles.shared}>
            <p>{picture.responsibilities}</p>
          </Disclosure>
        )}
        <div className={styles.tools}>
          <ChooseMaterialMenu
            label="Import files or folders"
            disabled={isLocked}
            onChoose={onChoose}
          />
          <Button
            small
            aria-expanded={isPicking}
            disabled={isLocked}
            onClick={() => setPicking(!isPicking)}
          >
            Conversation history
          </Button>
        </div>
        {isPicking && (
          <ConversationHistoryPicker
            onAdded={(added) => {
              // The picker closes only after something has been added; until then the button above
              // toggles it.
              onSources(added)
              setPicking(false)
            }}
          />
        )}
        {sources.length > 0 && (
          <ul className={styles.material} aria-label="Supporting material">
            {sources.map((source) => (
              <li key={source.id}>
                <div>
                  <strong>{source.label}</strong>
                  <small>{sourceText(source)}</small>
                  {source.problem && <small data-problem>{source.problem}</small>}
                </div>
                <Button
                  small
                  kind="quiet"
                  aria-label={`Remove ${source.label}`}
                  disabled={isLocked || running === source.id}
                  onClick={() => remove(source.id)}
                >
                  Remove
                </Button>
              </li>
            ))}
          </ul>
        )}
        {failure && <Notice tone="danger">{failure}</Notice>}
        <div>
          <Button kind="primary" busy={isUpdating} disabled={isLocked} onClick={update}>
            {isUpdating ? 'Updating…' : 'Update priorities'}
          </Button>
        </div>
      </section>
    </>
  )
}

/**
 * statusOf returns this text and hintOf compares against it, so both have to use the constant.
 */
const reviewing = 'Reviewing your sources'

function statusOf(
  { jobs }: SetupJourney,
  sources: readonly SetupSourceSelection[],
  { priorities, stale }: WorkingPicture,
) {
  // Jobs of the extended phase have no say in the status: a long history review that is running or
  // has failed does not hide that the first priorities are ready.
  const first = jobs.filter(({ phase }) => phase !== 'extended')
  const isAnySource = (...states: SetupSourceSelection['status'][]) =>
    sources.some(({ status }) => states.includes(status))
  // The order decides: work under way comes before trouble. With one failed job and another still
  // active, the text is 'Reviewing your sources', and the trouble is named once the work has
  // ended.
  if (first.some(isSetupJobActive) || isAnySource('queued', 'processing')) return reviewing
  if (first.some(hasSetupJobFailed) || isAnySource('needs-attention'))
    return 'Some sources need attention'
  // Both an empty and a stale picture end up as 'Needs your input'.
  return priorities.length > 0 && !stale
    ? 'Your priorities are ready to review'
    : 'Needs your input'
}

function hintOf(status: string, { evidence }: WorkingPicture) {
  // While sources are being read an empty list may still fill, so the hint does not yet say that
  // nothing was found. After that, evidence tells sources without a clear result from having
  // nothing to go by.
  if (status === reviewing)
    return 'Priorities will appear as source results arrive. You can add your own now.'
  return evidence.length > 0
    ? 'I haven’t found a clear next action in your sources. Tell me what matters to you below.'
    : 'Describe a priority below or add one directly. Supporting material is optional.'
}

function sourceText({ status, kind, phase, completed, total }: SetupSourceSelection) {
  if (status === 'selected') return 'Ready to import when you update'
  // A ready source gets a fixed text, which differs for email; any other shows its phase as it
  // stands.
  const state = status === 'ready' ? (kind === 'email' ? 'Message ready' : 'Imported') : phase
  // Only a total of null leaves out the count; a total of 0 is still shown. At 1200 of 5000 the
  // phase is followed by both numbers, with separators as the user's locale sets them.
  return total === null
    ? state
    : `${state} · ${completed.toLocaleString()} of ${total.toLocaleString()}`
}
