/*
 * Puts the progress of a review into up to four lines of text and a bar. `reviewedLine` tells what
 * has been reviewed, `messageLine` what is being done, with a count from `countText`. Both look at
 * `reviewedTotal`, so that the same review isn't counted twice in different words. Lines without
 * content are left out.
 */
import type { RoutinePhase, WorkUnit } from '../../../../shared/records/routineProgress.ts'
import { ProgressLine } from '../elements/ProgressLine.tsx'
import { countLabel } from '../helpers/countLabel.ts'
import { formatTime } from '../helpers/formatTime.ts'
import styles from './SourceReviewProgress.module.css'

interface Props {
  /** Of the bar. */
  label: string
  message: string
  completed: number
  /**
   * Null or 0 means that the end isn't known: the count then reads "found", and the bar gets no
   * value.
   */
  total: number | null
  unit?: WorkUnit | null
  scopeLabel?: string | null
  stepLabel?: string | null
  /** Why it does not go on. */
  waitingText?: string | null
  phase?: RoutinePhase | null
  /**
   * Null and 0 differ: 0 says that reviews are counted separately, though there is no line for it
   * yet.
   */
  reviewedTotal?: number | null
  reviewTargetTotal?: number | null
  /** Only what was reviewed, and the bar. */
  compact?: boolean
}

/** How far work on mails, documents or conversations has come. */
export function SourceReviewProgress(props: Props) {
  const { label, completed, total, scopeLabel, stepLabel, waitingText, compact = false } = props
  const reviewed = reviewedLine(props)
  const message = messageLine(props)
  const meta = [stepLabel, scopeLabel && scopeText(scopeLabel)].filter(Boolean).join(' · ')
  // The share is capped at 1, so 12 of 10 still gives a full bar. A total of 0 never gets to the
  // division.
  return (
    <div role="status" aria-live="polite" className={styles.progress}>
      {reviewed && <p>{reviewed}</p>}
      {!compact && message && <p>{message}</p>}
      {!compact && meta && <p className={styles.meta}>{meta}</p>}
      <ProgressLine label={label} value={total ? Math.min(1, completed / total) : undefined} />
      {!compact && waitingText && <p className={styles.meta}>{waitingText}</p>}
    </div>
  )
}

/** An account, a folder, or the first and the last day. */
function scopeText(label: string) {
  // The whole label has to be two days with a spaced en dash between them. "2027-03-10 Scans"
  // fails that and stays as it is.
  const days = /^\d{4}-\d\d-\d\d – \d{4}-\d\d-\d\d$/.test(label)
  return days
    ? label
        .split(' – ')
        .map((day) => formatTime(day, 'day'))
        .join(' – ')
    : label
}

function reviewedLine({ reviewedTotal, reviewTargetTotal }: Props) {
  if (!reviewedTotal) return null
  // A target below what is already reviewed is ignored: 3 with a target of 12 gives "3 of 12 email
  // threads reviewed", but with a target of 2 just "3 email threads reviewed".
  if (reviewTargetTotal && reviewTargetTotal >= reviewedTotal) {
    const threads = countLabel(reviewTargetTotal, 'email thread')
    return `${reviewedTotal.toLocaleString()} of ${threads} reviewed`
  }
  return `${countLabel(reviewedTotal, 'email thread')} reviewed`
}

function messageLine(props: Props) {
  const { message, unit, phase, reviewedTotal } = props
  const isCounted = typeof reviewedTotal === 'number'
  // Here the separate review count takes the place of the message. In 'persisting' the message
  // stays and only loses its count.
  if (unit === 'threads' && phase === 'generating' && isCounted) return null
  const count = countText(props)
  return count ? `${message} · ${count}` : message
}

function countText({ unit, phase, completed, total, reviewedTotal }: Props) {
  const isReviewing = unit === 'threads' && (phase === 'generating' || phase === 'persisting')
  const isCounted = typeof reviewedTotal === 'number'
  if (!unit || (isReviewing && isCounted)) return null
  // With 4 completed documents this gives "4 documents found"; with none completed there is no
  // count at all.
  if (!total) return completed > 0 ? `${completed.toLocaleString()} ${unit} found` : null

  // A separate review count makes clear that `completed` stands for fetching: "4 of 50 messages
  // retrieved". Without it the line ends at the unit.
  const isRetrieved =
    isCounted && phase === 'collecting' && (unit === 'threads' || unit === 'messages')
  const end = isReviewing ? ' reviewed' : isRetrieved ? ' retrieved' : ''
  return `${completed.toLocaleString()} of ${total.toLocaleString()} ${unit}${end}`
}
