/*
 * Loads the suggested tasks together with the state of the search for more, and keeps both up to
 * date. One reading makes four bridge calls side by side; only the suggestions themselves are
 * essential, and the others merely leave a message when they fail. The hook reads again on changes
 * to the set-up, on progress of the two routines concerned and on task changes.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { onTaskChanges } from './onTaskChanges.ts'
import { taskReviewStatus } from './taskReviewStatus.ts'

export type TaskSuggestionsState = ReturnType<typeof useTaskSuggestions>

/** How many the overview shows. */
export const fewSuggestions = 5

/**
 * The name and the reader belong together: the limit is part of the name, so readings of different
 * lengths stay apart. A null limit gives a null name, and the reader relies on not being called
 * then.
 */
export const suggestionsReading = <Limit extends number | null>(limit: Limit) =>
  [
    (limit === null ? null : `task-suggestions ${limit}`) as Limit extends number ? string : null,
    () => readSuggestions(limit!),
  ] as const

/**
 * The tasks that were found for the user to review, and whether more are on their way.
 * @param limit How many are read; null reads nothing.
 */
export function useTaskSuggestions(limit: number | null) {
  const { value, failure, refresh, changed } = useRefreshed(...suggestionsReading(limit), {
    stateIntervalMs: 5000,
  })
  const isRead = limit !== null
  useEffect(() => {
    // Without a limit there is nothing to refresh, so no subscription is made.
    if (!isRead) return
    const ends = [
      BridgeClient.onSetupChanged(refresh),
      BridgeClient.onRoutineProgress(({ routineIds }) => {
        // The status line depends on these two routines alone among the routines, so progress of
        // others costs no reading.
        if (routineIds.some((id) => id === 'task-capture' || id === 'email-triage')) refresh()
      }),
      onTaskChanges(changed),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [isRead, refresh, changed])

  return {
    page: value?.page ?? null,
    discoveryMessage: value?.discoveryMessage ?? null,
    issue: value?.issue ?? null,
    error: failure ?? value?.error ?? null,
    refresh,
  }
}

async function readSuggestions(limit: number) {
  // With allSettled, a failed status call does not lose suggestions that did arrive.
  const [page, setup, queue, overview] = await Promise.allSettled([
    BridgeClient.obligationReview(null, limit),
    BridgeClient.setupState(),
    BridgeClient.routineQueue(),
    BridgeClient.routineOverview(),
  ])
  // The last suggestions stay in sight.
  if (page.status === 'rejected') throw new Error('Task suggestions could not be loaded.')
  // The status line needs both answers; with one missing it is null, and the error below says that
  // the check failed.
  const isKnown = setup.status === 'fulfilled' && queue.status === 'fulfilled'
  const isOverviewKnown = overview.status === 'fulfilled'
  return {
    page: page.value,
    discoveryMessage: isKnown ? taskReviewStatus(setup.value, queue.value) : null,
    issue: isOverviewKnown
      ? (overview.value.issues.find(
          ({ routineId, problem }) => routineId === 'task-capture' && problem,
        ) ?? null)
      : null,
    error: isKnown && isOverviewKnown ? null : 'Task review status could not be checked.',
  }
}
