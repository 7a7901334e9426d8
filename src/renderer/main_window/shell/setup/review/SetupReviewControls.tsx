/*
 * Shows whether the first review is running, pausing or paused, and switches between pausing and
 * resuming. Title, counts, message and error are worked out once and then laid out either as a
 * full section or as the compact line. The state comes from the journey and the imported sources,
 * and a click stores the journey that the bridge returns. Nothing is shown once the review is
 * idle, unless it is paused.
 */
import { Pause, Play } from 'lucide-react'
import { useId, useState } from 'react'
import type { SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import type { SetupSourceSelection } from '../../../../../shared/records/setupSources.ts'
import { isSetupJobActive } from '../../../../../shared/setup/setupJobStates.ts'
import { setupJobProgressText } from '../../../../../shared/setup/setupJobTexts.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { countLabel } from '../../helpers/countLabel.ts'
import { setSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import { ProviderAllowanceBar } from '../sources/ProviderAllowanceBar.tsx'
import { useSetupSources } from '../useSetupSources.ts'
import styles from './review.module.css'
import { setupReviewSummary } from './setupReviewSummary.ts'

interface Props {
  journey: SetupJourney
  /** One line, for a page that is about something else. */
  compact?: boolean
  /** Says what is being done and how much was; else somebody beside it does. */
  showProgress?: boolean
}

/** Shows that the first review goes on, and lets the user pause it. */
export function SetupReviewControls({ journey, ...look }: Props) {
  // The hooks sit in the inner component, so they do not run for a journey without an
  // initialAnchor.
  return journey.initialAnchor ? <ReviewControls journey={journey} {...look} /> : null
}

function ReviewControls({ journey, compact = false, showProgress = true }: Props) {
  const { sources, failure: readFailure } = useSetupSources()
  const { run, running, failure } = useAction<'pause'>()
  const { reviewPausedAt, reviewPauseSettled, startRequest, jobs } = journey
  const isPaused = reviewPausedAt !== null
  // A pause has two stages: it is asked for, and later it is settled. In between the button is
  // disabled, so a resume cannot overtake a pause that is still being carried out.
  const isPausing = isPaused && !reviewPauseSettled
  const isIdle = !startRequest && !jobs.some(isSetupJobActive) && !sources.some(isImporting)
  // A paused review stays visible even if nothing is active, or the button to resume it would be
  // gone.
  if (!isPaused && isIdle) return null

  // The method is picked first and then called without its object, so neither of the two may rely
  // on this.
  const change = () =>
    run(
      'pause',
      async () =>
        setSetupJourney(
          await (isPaused ? BridgeClient.resumeSetupReview : BridgeClient.pauseSetup)(),
        ),
      stepErrorMessage,
    )
  const button = (
    <Button
      small
      icon={isPaused ? <Play size={14} aria-hidden /> : <Pause size={14} aria-hidden />}
      disabled={isPausing || running !== null}
      onClick={change}
    >
      {running ? 'Saving…' : isPausing ? 'Pausing…' : isPaused ? 'Resume review' : 'Pause review'}
    </Button>
  )
  const title = isPausing ? 'Pausing review…' : isPaused ? 'Review paused' : 'Initial review'
  // The message about a pause appears even when showProgress is off, since the user has to know
  // why nothing goes on. The same flag removes the thread count, but not the saved items.
  const texts = {
    title: <strong role="status">{title}</strong>,
    counts: countsText(journey, sources, showProgress),
    message: (showProgress || isPaused) && messageOf(journey, sources),
    error: failure ?? readFailure,
  }
  return compact ? (
    <CompactControls {...texts} button={button} />
  ) : (
    <section className={styles.controls} aria-label="Review controls">
      <div className={styles.head}>
        {texts.title}
        {button}
      </div>
      {texts.message && <p>{texts.message}</p>}
      {texts.error && <Notice tone="danger">{texts.error}</Notice>}
      {texts.counts && <p>{texts.counts}</p>}
      <ProviderAllowanceBar />
    </section>
  )
}

interface CompactProps {
  title: React.ReactNode
  counts: string
  message: string | false
  error: string | null
  button: React.ReactNode
}

/**
 * The allowance bar is mounted only while the details are open. For that reason aria-controls is
 * left out when closed: it would point to an id that is not on the page.
 */
function CompactControls({ title, counts, message, error, button }: CompactProps) {
  const [isUsageShown, setUsageShown] = useState(false)
  const usageId = useId()
  return (
    <section className={styles.compact} aria-label="Initial review">
      <div className={styles.head}>
        <div>
          {title} {counts && <span>{counts}</span>}
          {message && <p>{message}</p>}
        </div>
        <Button
          small
          kind="quiet"
          aria-expanded={isUsageShown}
          aria-controls={isUsageShown ? usageId : undefined}
          onClick={() => setUsageShown(!isUsageShown)}
        >
          Usage details
        </Button>
        {button}
      </div>
      {error && <Notice tone="danger">{error}</Notice>}
      {isUsageShown && (
        <div id={usageId}>
          <ProviderAllowanceBar />
        </div>
      )}
    </section>
  )
}

/**
 * A source that is merely selected does not count, so it does not keep the controls on the page by
 * itself.
 */
const isImporting = ({ status }: SetupSourceSelection) =>
  status === 'queued' || status === 'processing'

function countsText(
  journey: SetupJourney,
  sources: readonly SetupSourceSelection[],
  withThreads: boolean,
) {
  const { emailReviewed } = setupReviewSummary(journey)
  // Sums up over the sources: with 12 threads reviewed and sources at 3 and 4, the line tells of
  // 12 email threads and 7 source items. Without either it is an empty string, and the layouts
  // then leave it out.
  const saved = sources.reduce((sum, { completed }) => sum + completed, 0)
  return [
    withThreads && emailReviewed > 0 && `${countLabel(emailReviewed, 'email thread')} reviewed`,
    saved > 0 && `${countLabel(saved, 'source item')} saved`,
  ]
    .filter(Boolean)
    .join(' · ')
}

function messageOf(
  { reviewPausedAt, reviewPauseSettled, jobs }: SetupJourney,
  sources: readonly SetupSourceSelection[],
) {
  // A pause goes before any job, as a job may still be running while the pause settles.
  if (reviewPausedAt) {
    return reviewPauseSettled
      ? 'Your progress is saved. Resume when you’re ready.'
      : 'Saving current progress. In-flight work may still use allowance.'
  }
  // The first running job speaks for the review. If jobs are merely queued, the text falls back to
  // the import or to the next review.
  const job = jobs.find(({ state }) => state === 'running')
  if (job) return setupJobProgressText(job)
  return sources.some(isImporting) ? 'Importing selected sources…' : 'Preparing the next review…'
}
