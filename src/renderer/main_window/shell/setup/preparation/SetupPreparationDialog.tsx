/*
 * Shows how the first review proceeds and, once there is a finding, lets the user open their first
 * day. `useSetupPreparation` supplies the state and the actions, and the dialog derives from it
 * and the journey whether work is being prepared, paused or still going on. Before a finding the
 * body shows the start and then the review of the sources; afterwards it shows the finding, its
 * tasks and what remains. Leaving and opening the day both go through the hook, so the parts below
 * only draw and pass on presses.
 */
import { useId, useRef } from 'react'
import type {
  SetupJourney,
  SetupStartRequest,
  SetupTaskItem,
} from '../../../../../shared/records/setupJourney.ts'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import { WorkingPictureContent } from '../../../today/priorities/WorkingPictureContent.tsx'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { ProgressLine } from '../../elements/ProgressLine.tsx'
import { showWhole } from '../../elements/showWhole.ts'
import { countLabel } from '../../helpers/countLabel.ts'
import { RoutineProblemNotice } from '../../routines/RoutineProblemNotice.tsx'
import { SourceReviewProgress } from '../../routines/SourceReviewProgress.tsx'
import { AppRoutes } from '../../state/AppRoutes.ts'
import { HistoryReviewProgress } from '../review/HistoryReviewProgress.tsx'
import { SetupReviewControls } from '../review/SetupReviewControls.tsx'
import { type SetupReviewSummary, setupReviewSummary } from '../review/setupReviewSummary.ts'
import { HandoffProblemNotice, useHandoffProblem } from './handoffProblem.tsx'
import { historyDaysInReview } from './historyDaysInReview.ts'
import styles from './SetupPreparationDialog.module.css'
import { isImporting, type SetupPreparation, useSetupPreparation } from './useSetupPreparation.ts'

/**
 * What both `Review` and `Remaining` need, handed on as one bundle so that they draw from the same
 * state.
 */
interface PartProps {
  journey: SetupJourney
  preparation: SetupPreparation
  summary: SetupReviewSummary
}

interface ReviewProps extends PartProps {
  isPaused: boolean
  /** Something still runs or waits, so that more may be found. */
  isGoingOn: boolean
}

/** Lies over the pages from "Get started" until the first day is open, or the user leaves it. */
export function SetupPreparationDialog({ journey }: { journey: SetupJourney }) {
  // The finding is `found`, and it decides the layout: with it come the picture, the tasks and
  // "Open my day", without it the review.
  const preparation = useSetupPreparation(journey)
  const { isStarting, isBusy, isOpening, found, failure, sources } = preparation
  const { initialAnchor, reviewPausedAt, startRequest } = journey
  const titleId = useId()
  // A second press of Enter must not leave at once.
  const content = useRef<HTMLDivElement>(null)
  // `SetupHandoffCheck` holds back its own notice while the journey is open, so the problem has to
  // be shown here.
  const handoffProblem = useHandoffProblem()
  const summary = setupReviewSummary(journey)
  const isPaused = reviewPausedAt !== null
  // `isStarting` covers the time before the journey carries a request. A request with a problem
  // ends this state, and the notice with its way to recover takes the place of the progress line.
  // A pause hides both.
  const isPreparing = !isPaused && (isStarting || Boolean(startRequest && !startRequest.problem))
  // Wider than `isPreparing`: a missing anchor counts, and so does a request that has met a
  // problem. `Review` therefore cannot say that more information is needed before there is an
  // anchor. A pause is not considered here, which is why the title adds `!isPaused` itself.
  const isGoingOn =
    isStarting ||
    !initialAnchor ||
    startRequest !== null ||
    summary.active ||
    sources.some(isImporting)
  const parts = { journey, preparation, summary }
  // Leaving is possible during the start but not during other busy work, and the close control and
  // the footer button must keep to the same rule. Both wrap `leave` in a function of their own,
  // because it takes a path and would otherwise be given the event. "Open my day" also waits for
  // `hasAllTasks`, so the day is not opened while tasks that belong to it are lacking.
  return (
    <AppDialog
      ariaLabelledBy={titleId}
      className={styles.dialog}
      closeOnBackdrop={false}
      initialFocusRef={content}
      closeDisabled={isBusy && !isStarting}
      onRequestClose={() => preparation.leave()}
    >
      <DialogHeader title={titleOf(found !== null, isGoingOn && !isPaused)} titleId={titleId} />
      <DialogBody className={styles.body}>
        <div ref={content} tabIndex={-1} className={styles.content}>
          {handoffProblem && (
            <HandoffProblemNotice
              // What was handed over may be outdated for good; what is shown here can be opened.
              problem={found ? { ...handoffProblem, retry: preparation.openDay } : handoffProblem}
            />
          )}
          {failure && (
            <div ref={showWhole}>
              <Notice
                tone="danger"
                action={
                  !initialAnchor && (
                    <Button small disabled={isBusy} onClick={preparation.start}>
                      Retry preparation
                    </Button>
                  )
                }
              >
                {failure}
              </Notice>
            </div>
          )}
          {isPreparing && <Preparing text={preparingText(isStarting, startRequest)} />}
          {!isPaused && startRequest?.problem && (
            <RoutineProblemNotice
              problem={startRequest.problem}
              retryable
              busy={isBusy}
              onRecover={preparation.restart}
              onNavigate={preparation.leave}
            />
          )}
          {found && (
            <WorkingPictureContent
              picture={found}
              presentation="proof"
              showEmptyState={false}
              onChanged={preparation.takeEdited}
            />
          )}
          {found && <ReadyTasks tasks={preparation.matchedTasks} />}
          {!found && !isPreparing && (
            <Review {...parts} isPaused={isPaused} isGoingOn={isGoingOn} />
          )}
          {found && <Remaining {...parts} isPaused={isPaused} />}
          {!isStarting && (
            <SetupReviewControls
              journey={journey}
              showProgress={
                found !== null ||
                isPreparing ||
                isPaused ||
                !summary.active ||
                summary.sources.length === 0
              }
            />
          )}
          {!found && sources.length > 0 && (
            <p className={styles.muted}>
              {countLabel(sources.length, 'selected source')}. Starting with up to 20 document or
              conversation items.
            </p>
          )}
        </div>
      </DialogBody>
      <DialogFooter>
        <Button kind="quiet" disabled={isBusy && !isStarting} onClick={() => preparation.leave()}>
          Save and leave
        </Button>
        {found && (
          <Button
            kind="primary"
            busy={isOpening}
            disabled={isBusy || isOpening || !preparation.hasAllTasks}
            onClick={preparation.openDay}
          >
            {isOpening ? 'Opening your day…' : 'Open my day'}
          </Button>
        )}
      </DialogFooter>
    </AppDialog>
  )
}

function titleOf(isFound: boolean, isUnderWay: boolean) {
  if (isFound) return 'Here’s what I found'
  return isUnderWay ? 'Preparing your Tavrin' : 'Initial review'
}

function preparingText(isStarting: boolean, request: SetupStartRequest | null) {
  // Asked before the request, which may still be null or left from an earlier start at this point.
  if (isStarting) return 'Saving your choices…'
  // Each phase other than 'checking-runtime' gets the general wording.
  return request?.phase === 'checking-runtime'
    ? 'Checking your AI connection…'
    : 'Preparing your selected sources…'
}

/**
 * The same text names the progress line, so what is read out and what is seen change together.
 */
function Preparing({ text }: { text: string }) {
  return (
    <div className={styles.preparing} role="status">
      <p>{text}</p>
      <ProgressLine label={text} />
    </div>
  )
}

function ReadyTasks({ tasks }: { tasks: readonly SetupTaskItem[] }) {
  // Without tasks the heading would stand over an empty list.
  if (tasks.length === 0) return null
  // The key joins kind and id, so a task and a suggestion with the same id stay apart. The first
  // source gives the disclosure its title, while all quotes are listed inside; an item without
  // sources gets no disclosure.
  return (
    <section className={styles.tasks} aria-label="Tasks ready for Today">
      <h3>Ready in your Tasks card</h3>
      <ul>
        {tasks.map(({ reference, text, sources }) => (
          <li key={`${reference.kind} ${reference.id}`}>
            <strong>{text}</strong>
            <small>
              {reference.kind === 'suggestion'
                ? 'Suggested task · review in Today'
                : 'Tracked task'}
            </small>
            {sources[0] && (
              <Disclosure className={styles.source} title={`Source: ${sources[0].label}`}>
                {sources.map(({ sourceId, quote }) => (
                  <blockquote key={sourceId}>{quote}</blockquote>
                ))}
              </Disclosure>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}

/** What goes on until there is something to show. */
function Review({ journey, preparation, summary, isPaused, isGoingOn }: ReviewProps) {
  // The two ways to recover are not interchangeable: `readAgain` serves a failed preparation of
  // tasks, `restart` a source that could not be imported.
  const { picture, sources, isBusy, failure, leave, readAgain, restart } = preparation
  // This status concerns the tasks alone, apart from the imports. 'waiting' is told only with a
  // picture that is not stale, and 'needs-attention' only with a problem to describe.
  const { status, problem } = journey.taskPreparation
  const isEmpty = status === 'empty'
  // True only when the review has ended without any fault, since a failed source should be retried
  // before more material is asked for. An empty result offers the button in any case: while work
  // goes on, with the milder text above, and afterwards with the request for more information.
  const needsInformation =
    !isGoingOn &&
    !summary.incomplete &&
    !failure &&
    !sources.some((source) => source.status === 'needs-attention')
  return (
    <>
      {status === 'waiting' && picture && !picture.stale && (
        <p role="status">Preparing tasks for your first day…</p>
      )}
      {isEmpty && isGoingOn && (
        <p>
          No actionable tasks were found in the material reviewed so far. You can add information or
          let the review continue.
        </p>
      )}
      {status === 'needs-attention' && problem && (
        <RoutineProblemNotice
          problem={problem}
          retryable
          onRecover={readAgain}
          onNavigate={leave}
        />
      )}
      {!isPaused && (
        <>
          <HistoryReviewProgress journey={journey} onNavigate={leave} />
          {sources.map((source) => (
            <SourceProgress
              key={source.id}
              source={source}
              busy={isBusy}
              onRetry={restart}
              onNavigate={leave}
            />
          ))}
        </>
      )}
      {(needsInformation || isEmpty) && (
        <div className={styles.more}>
          {!isGoingOn && (
            <p>
              I need more information to identify useful priorities. Add documents, notes, or past
              conversations.
            </p>
          )}
          <Button disabled={isBusy} onClick={() => leave(AppRoutes.setup)}>
            Add information
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * `onRetry` is not told which source it was pressed for; the caller passes the same `restart` to
 * each.
 */
interface SourceProps {
  source: SetupSourceSelection
  busy: boolean
  onRetry: () => void
  onNavigate: (path: string) => void
}

function SourceProgress({ source, busy, onRetry, onNavigate }: SourceProps) {
  const { label, status, phase, completed, total, kind } = source
  // A source carries no problem record of its own here, so one is put together in the shape that
  // the notice expects, with the label of the source in its summary.
  if (status === 'needs-attention') {
    return (
      <RoutineProblemNotice
        problem={{
          code: 'incomplete-coverage',
          summary: `${label} could not finish importing`,
          resolution: 'Retry the selected material. Completed imports are saved.',
          action: 'run-again',
        }}
        retryable={false}
        busy={busy}
        onRecover={onRetry}
        onNavigate={onNavigate}
      />
    )
  }
  // Once ready, "Saved" replaces the phase, whatever it was last. The unit follows the kind:
  // 'history' counts conversations, each other kind documents.
  return (
    <SourceReviewProgress
      label={`${label} progress`}
      message={status === 'ready' ? 'Saved' : phase}
      scopeLabel={label}
      completed={completed}
      total={total}
      unit={kind === 'history' ? 'conversations' : 'documents'}
    />
  )
}

/** What still goes on behind a result, and what doesn't. */
function Remaining({ journey, preparation, summary, isPaused }: PartProps & { isPaused: boolean }) {
  // Each entry is a sentence or false, and the filter keeps the sentences. A paused review with
  // sources that need attention gives just the last line, because nothing continues in the
  // background then. The first sentence names the whole selected window, such as 90 days, not how
  // much of it is left. The sentences differ from one another, so they can serve as keys.
  const lines = [
    !isPaused &&
      historyDaysInReview(journey) > 0 &&
      `I’ll continue reviewing your selected ${journey.historyWindowDays} days of history in the background.`,
    !isPaused &&
      preparation.sources.some(isImporting) &&
      'Remaining selected sources will continue importing after you open your day.',
    summary.incomplete && 'Some sources still need attention. Your saved finding is ready to use.',
  ].filter((line) => line !== false)
  // Nothing remains to be told, so no empty block takes up room below the finding.
  if (lines.length === 0) return null
  return (
    <div className={styles.muted}>
      {lines.map((line) => (
        <p key={line}>{line}</p>
      ))}
    </div>
  )
}
