/*
 * Shows the state of the mail and calendar review, with a heading, the status of each source and
 * the work in progress. The figures come from setupReviewSummary, while failures are gathered from
 * the planned jobs and merged, so that one notice can stand for several jobs. A retry goes back
 * from the notice to the jobs behind it and then reads the journey anew. When the review is
 * incomplete but no job names a problem, a way to the run history is offered instead.
 */
import type { RoutineProblem } from '../../../../../shared/records/routineProgress.ts'
import type { SetupJob, SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import { setupJobProgressText } from '../../../../../shared/setup/setupJobTexts.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { stepErrorMessage } from '../../client/bridgeErrors.ts'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { RoutineProblemNotice } from '../../routines/RoutineProblemNotice.tsx'
import { SourceReviewProgress } from '../../routines/SourceReviewProgress.tsx'
import { AppRoutes } from '../../state/AppRoutes.ts'
import { setSetupJourney } from '../../state/setupJourney.ts'
import { useAction } from '../../state/useAction.ts'
import styles from './review.module.css'
import {
  hasSetupJobFailed,
  plannedReviewJobs,
  type SetupReviewSummary,
  setupReviewSummary,
} from './setupReviewSummary.ts'

interface Props {
  journey: SetupJourney
  onNavigate: (path: string) => void
}

/** How far the review of mail and calendar is, and what kept it from going on. */
export function HistoryReviewProgress({ journey, onNavigate }: Props) {
  const { run, running, failure } = useAction<'retry'>()
  const summary = setupReviewSummary(journey)
  const { sources, active, incomplete } = summary
  // Has to stay below the hooks, which must run in the same order on each render.
  if (sources.length === 0) return null

  const isReviewed = areSourcesReviewed(summary)
  const failed = plannedReviewJobs(journey).filter(hasSetupJobFailed)
  const problems = distinctProblems(failed)
  // If two failed jobs share a problem, one click retries both, one after the other. The first
  // retry that throws ends the loop, and the journey is then not read again.
  const retry = (problem: RoutineProblem) =>
    run(
      'retry',
      async () => {
        for (const job of failed)
          if (job.problem && isSameProblem(job.problem, problem))
            await BridgeClient.retrySetupJob(job.kind)
        setSetupJourney(await BridgeClient.setupState())
      },
      stepErrorMessage,
    )
  return (
    <>
      <section className={styles.history} role="status" aria-label="History review">
        <strong>{headingOf(summary, journey.historyWindowDays)}</strong>
        {!isReviewed && (
          <ul>
            {sources.map(({ kind, status }) => (
              <li key={kind}>
                {kind === 'email' ? 'Email' : 'Calendar'} · {status}
              </li>
            ))}
          </ul>
        )}
        {active && <CurrentWork summary={summary} />}
      </section>
      {failure && <Notice tone="danger">{failure}</Notice>}
      {problems.map((problem) => (
        <RoutineProblemNotice
          key={`${problem.summary} ${problem.action}`}
          problem={problem}
          retryable={problem.action === 'retry'}
          busy={running !== null}
          onRecover={() => retry(problem)}
          onNavigate={onNavigate}
        />
      ))}
      {incomplete && problems.length === 0 && (
        <div>
          <Button small onClick={() => onNavigate(`${AppRoutes.work}?tab=history`)}>
            View run history
          </Button>
        </div>
      )}
    </>
  )
}

function CurrentWork({ summary }: { summary: SetupReviewSummary }) {
  const { current, sources, emailReviewed, emailReviewTargetTotal } = summary
  // Work can be active without a current job; the line then speaks of updating priorities, with 0
  // completed and no total. The total is also withheld while progress is indeterminate.
  const progress = current?.progress
  // Without an email source both thread counts are passed as null instead of as zero.
  const readsMail = sources.some(({ kind }) => kind === 'email')
  return (
    <SourceReviewProgress
      label="History review progress"
      message={current ? setupJobProgressText(current) : 'Updating priorities'}
      completed={progress?.completed ?? 0}
      total={progress && !progress.indeterminate ? progress.total : null}
      unit={progress?.unit}
      phase={progress?.phase as never}
      scopeLabel={progress?.scopeLabel}
      stepLabel={stepLabelOf(current)}
      reviewedTotal={readsMail ? emailReviewed : null}
      reviewTargetTotal={readsMail ? emailReviewTargetTotal : null}
    />
  )
}

/**
 * Calendar jobs and the missing job get no step label.
 */
function stepLabelOf(job: SetupJob | undefined) {
  if (job?.kind === 'email-recent') return 'Recent email'
  return job?.kind.startsWith('email-history') ? 'Email history' : null
}

/** What failed may be something else, as the priorities that follow from it. */
function areSourcesReviewed({ complete, active, sources }: SetupReviewSummary) {
  // Either complete is set, or nothing is active and each source reads 'Complete'. An empty list
  // would pass that second test, but the component has returned before then.
  return complete || (!active && sources.every(({ status }) => status === 'Complete'))
}

function headingOf(summary: SetupReviewSummary, days: number) {
  const isReviewed = areSourcesReviewed(summary)
  const { active } = summary
  // A window of 0 days gets headings about the calendar, since "0 days reviewed" would say
  // nothing. With 30 days and work under way the heading is "Reviewing 30 days of history…".
  if (days === 0) {
    if (isReviewed) return 'Calendar ready'
    return active ? 'Preparing your calendar…' : 'Calendar needs attention'
  }
  if (isReviewed) return `${days} days reviewed`
  return active ? `Reviewing ${days} days of history…` : 'History review needs attention'
}

/**
 * The same pair forms the React key of a notice, so a change to what makes problems equal has to
 * be made there too.
 */
const isSameProblem = (a: RoutineProblem, b: RoutineProblem) =>
  a.summary === b.summary && a.action === b.action

/** Several jobs may have failed for the same reason. */
function distinctProblems(jobs: readonly SetupJob[]) {
  // Keeps the first of equal problems, in the order of the jobs; failed jobs without a problem add
  // nothing.
  const problems: RoutineProblem[] = []
  for (const { problem } of jobs)
    if (problem && !problems.some((known) => isSameProblem(known, problem))) problems.push(problem)
  return problems
}
