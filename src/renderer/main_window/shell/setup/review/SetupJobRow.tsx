/*
 * Renders one job of the review as a list row, with title, status, progress and a notice if it has
 * a problem. The row holds no state: helpers derive its texts and its bar from the job, and a
 * retry is left to the caller.
 */
import type { SetupJob } from '../../../../../shared/records/setupJourney.ts'
import { setupJobLabel } from '../../../../../shared/setup/setupJobTexts.ts'
import { ProgressLine } from '../../elements/ProgressLine.tsx'
import { RoutineProblemNotice } from '../../routines/RoutineProblemNotice.tsx'
import styles from './review.module.css'

interface Props {
  job: SetupJob
  busy: boolean
  onRetry: () => void
  onNavigate: (path: string) => void
  /** What has become of the priorities, for the job that prepares them. */
  pictureStatus: string | null
}

/** One step of the review. */
export function SetupJobRow({ job, busy, onRetry, onNavigate, pictureStatus }: Props) {
  const { state, progress, problem } = job
  const { completed, total, indeterminate, unit = 'items' } = progress
  // A pending job has no bar and no count yet. For a queued or running one the total is shown as
  // at least 1, so 0 of 0 reads "0 of 1".
  const isUnderWay = state === 'queued' || state === 'running'
  return (
    <li className={styles.job}>
      <div className={styles.head}>
        <span>{titleOf(job)}</span>
        <small>{statusOf(job, pictureStatus)}</small>
      </div>
      {isUnderWay && <ProgressLine label={setupJobLabel(job)} value={shareOf(job)} />}
      {isUnderWay && !indeterminate && (
        <small>
          {completed.toLocaleString()} of {Math.max(1, total).toLocaleString()} {unit}
        </small>
      )}
      {problem && (
        <RoutineProblemNotice
          problem={problem}
          retryable={problem.action === 'retry'}
          busy={busy}
          onRecover={onRetry}
          onNavigate={onNavigate}
        />
      )}
    </li>
  )
}

/**
 * A completed job is named after its result; kinds that are not listed keep their usual label.
 */
const results: Partial<Record<SetupJob['kind'], string>> = {
  'working-picture': 'Priorities',
  'email-recent': 'Recent email',
  'calendar-current': 'Upcoming meetings',
}

const titleOf = (job: SetupJob) =>
  (job.state === 'completed' && results[job.kind]) || setupJobLabel(job)

function statusOf({ state, progress }: SetupJob, pictureStatus: string | null) {
  switch (state) {
    case 'pending':
      return 'Waiting to start'
    case 'queued':
      if (progress.phase === 'waiting-for-network') return 'Waiting for Internet connection'
      return progress.phase === 'waiting-for-capacity' ? 'Waiting for AI capacity' : 'Queued'
    case 'running':
      return progress.message || 'Running…'
    case 'completed':
      // The caller's text replaces the general one only here, once the job has completed.
      return pictureStatus ?? 'Review complete'
    case 'needs-attention':
      return 'Needs attention'
    default:
      return 'Paused'
  }
}

/** Only what runs moves. */
function shareOf({ state, progress }: SetupJob) {
  const { indeterminate, completed, total } = progress
  // Undefined leaves the value open while the job runs; a queued job stands at 0.
  if (indeterminate) return state === 'running' ? undefined : 0
  // 30 of 40 gives 0.75 and 5 of 4 is held at 1. The lower bound of 1 keeps a total of 0 from
  // dividing by zero.
  return Math.min(1, completed / Math.max(1, total))
}
