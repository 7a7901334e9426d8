/*
 * Takes the first five suggestions and shows them as rows, with one status text beside the heading
 * and a link to the full review. The suggestions and the way to refresh them come from the caller;
 * the card itself keeps only the last decision. When a row is settled, the card notes how, reads
 * the suggestions again and has the caller read the tasks again.
 */
import { useState } from 'react'
import type { ObligationCandidate } from '../../../../shared/records/tasks.ts'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { ReviewInWorkLink, reviewPath } from '../../shell/routines/ReviewInWorkLink.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { type SettledAs, TaskSuggestionRow } from './TaskSuggestionRow.tsx'
import styles from './TaskSuggestionsCard.module.css'
import type { TaskSuggestionsState } from './useTaskSuggestions.ts'

interface Props {
  suggestions: TaskSuggestionsState
  /** The user is in the list, so no row may move. */
  isHeld: boolean
  /** The tasks are to be read again. */
  onChanged: () => void
}

const mostShown = 5
/**
 * `tasksPath('review')` ends in `?view=tasks&taskView=review`; the page of all tasks picks its
 * view from that `taskView`.
 */
const tasksPath = (view: string) => `${AppRoutes.today}?view=tasks&taskView=${view}`
const candidateId = (candidate: ObligationCandidate) => candidate.candidateId

/** The first tasks that were found for the user, each to be taken or dismissed. */
export function TaskSuggestionsCard({ suggestions, isHeld, onChanged }: Props) {
  const { page, refresh } = suggestions
  // The last decision in any of the rows. It is kept here and not only in the row, so that its
  // message and the link to the tasks remain when the row has left the list.
  const [settledAs, setSettledAs] = useState<SettledAs | null>(null)
  const shown = { name: 'suggestions', items: page?.items.slice(0, mostShown) ?? [] }
  // What follows goes by these steadied rows and not by the page, so that the heading, the link
  // and the test for an empty card agree with what is in sight.
  const items = useSteadyRows([shown], candidateId, isHeld)[0]!.items
  // With 7 suggestions on the page, 2 are not shown, so the link says "View all suggestions" even
  // without a next cursor. With 5 and no cursor it says "Review tasks".
  const hasMore = page !== null && (page.nextCursor !== null || page.items.length > mostShown)
  // Before the first page the card stays, to say that it is loading or that this failed. After the
  // last suggestion is settled, `settledAs` keeps it in place for the message.
  if (page && items.length === 0 && !settledAs && !hasStatus(suggestions)) return null
  return (
    <section aria-label="Suggested tasks">
      <div className={styles.head}>
        {items.length > 0 && <h3>Suggested tasks</h3>}
        <ReviewStatus suggestions={suggestions} settledAs={settledAs} />
      </div>
      <ul>
        {items.map((candidate) => (
          <TaskSuggestionRow
            key={candidate.candidateId}
            candidate={candidate}
            onSettled={(as) => {
              setSettledAs(as)
              // Both lists are read again, for an accepted suggestion leaves this one and turns up
              // among the tasks.
              refresh()
              onChanged()
            }}
          />
        ))}
      </ul>
      {items.length > 0 && (
        <PageLink to={tasksPath('review')} className={styles.all}>
          {hasMore ? 'View all suggestions' : 'Review tasks'}
        </PageLink>
      )}
    </section>
  )
}

/**
 * These have to be the same fields that ReviewStatus reports. One that is missing here could let
 * the card vanish together with its message.
 */
const hasStatus = ({ discoveryMessage, issue, error }: TaskSuggestionsState) =>
  Boolean(discoveryMessage || issue || error)

interface StatusProps {
  suggestions: TaskSuggestionsState
  settledAs: SettledAs | null
}

/** One line beside the heading, where it moves nothing. */
function ReviewStatus({ suggestions, settledAs }: StatusProps) {
  // The first case that holds is the only one shown: an error, the last decision, a discovery
  // message, an issue, and at last the loading text. An error therefore hides "Added to Tasks." as
  // long as it stands.
  const { page, discoveryMessage, issue, error, refresh } = suggestions
  if (error) {
    return (
      <span role="alert" className={styles.status}>
        {error}{' '}
        <button type="button" onClick={refresh}>
          Try again
        </button>
      </span>
    )
  }
  if (settledAs) {
    return (
      <span role="status" className={styles.status}>
        {settledAs === 'dismiss' ? (
          'Suggestion dismissed.'
        ) : (
          <>
            Added to Tasks. <PageLink to={tasksPath('ledger')}>View tasks</PageLink>
          </>
        )}
      </span>
    )
  }
  if (discoveryMessage) {
    return (
      <span role="status" className={styles.status}>
        {discoveryMessage}
      </span>
    )
  }
  if (issue) {
    const label = issue.recovering ? 'Task review recovery queued' : 'Task review incomplete'
    return (
      <span className={styles.status}>
        <ReviewInWorkLink label={label} target={reviewPath([issue])} />
      </span>
    )
  }
  return page ? null : <span className={styles.status}>Loading suggestions…</span>
}
