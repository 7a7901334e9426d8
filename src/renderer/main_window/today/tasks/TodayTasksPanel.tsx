/*
 * Shows the tasks of the selected day and, if that is today, the suggestions too. One reading of
 * the whole week feeds it: the user's changes are laid over the page, then the day is picked out.
 * The same tasks and suggestions are published as a snapshot with a way to retry, and withdrawn
 * when they change or the panel goes.
 */
import { useEffect, useState } from 'react'
import { useSearchParams } from 'react-router'
import type { WeekObligations } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { TaskList } from './TaskList.tsx'
import { SavedTasksNotice, UnreadTasks } from './TaskNotices.tsx'
import { TaskSuggestionsCard } from './TaskSuggestionsCard.tsx'
import { groupTasksForDisplay, tasksForLocalDate } from './taskLists.ts'
import { publishTodayTasksSnapshot, withdrawTodayTasksSnapshot } from './todayTasksSnapshot.ts'
import { useTaskChanges } from './useTaskChanges.ts'
import { useTaskReading } from './useTaskReading.ts'
import {
  fewSuggestions,
  type TaskSuggestionsState,
  useTaskSuggestions,
} from './useTaskSuggestions.ts'

/**
 * Key and reader stand together, so that whoever uses this reading cannot pair the key with
 * another reader.
 */
export const tasksReading = ['tasks of the week', readWeek] as const

/** The tasks of the day that the overview shows, and those that were found for today. */
export function TodayTasksPanel() {
  const { context, selectedDate } = useDashboardDate()
  const { value, failure: readFailure, refresh } = useTaskReading(...tasksReading)
  const changes = useTaskChanges(refresh)
  const page = value?.page ? changes.over(value.page) : null
  // A failure comes in two ways: thrown by the reading, possibly with an older value still there,
  // or carried by a value that has no page.
  const failure = readFailure ?? value?.failure ?? null

  const today = page?.localDate ?? null
  // In the morning the tasks know of the new day before the overview does.
  const isToday = selectedDate === (context?.localDate ?? null) || selectedDate === today
  // For today the date of the tasks counts. If the overview still has 2026-03-10 selected as its
  // own today and the tasks say 2026-03-11, the list shows 2026-03-11.
  const localDate = isToday ? today : selectedDate
  const suggestions = useTaskSuggestions(useSuggestionLimit(isToday))
  usePublishedTasks(page, localDate, isToday ? suggestions : null, failure, refresh)

  if (!page || !localDate) return <UnreadTasks failure={failure} onRetry={refresh} />
  // `signalDate` is the real today even when another day is shown, so urgency does not shift with
  // the selection.
  return (
    <TaskList
      isCompact
      localDate={localDate}
      signalDate={page.localDate}
      groups={groupTasksForDisplay(tasksForLocalDate(page, localDate), page.localDate, true)}
      completed={page.completed.filter(({ closedOn }) => closedOn === localDate)}
      hideEmpty={isToday && hasSomethingToShow(suggestions)}
      changes={changes}
      onChanged={refresh}
      renderSuggestions={(isHeld) =>
        isToday && (
          <TaskSuggestionsCard suggestions={suggestions} isHeld={isHeld} onChanged={refresh} />
        )
      }
      notice={failure && <SavedTasksNotice onRetry={refresh} />}
    />
  )
}

/**
 * The reader fills one of the two and leaves the other null.
 */
interface WeekAnswer {
  page: WeekObligations | null
  failure: string | null
}

async function readWeek(): Promise<WeekAnswer> {
  try {
    return { page: await BridgeClient.weekObligations(), failure: null }
  } catch (error) {
    const { code } = decodeBridgeError(error)
    // What was read last still holds then.
    if (!code || code === 'runtime-unavailable') throw error
    // Any other coded error becomes an answer without a page, so its message shows in place of the
    // tasks.
    return { page: null, failure: describeBridgeError(error, 'Tasks could not be loaded.') }
  }
}

/** A handed-over day names tasks that must be found among all suggestions. */
function useSuggestionLimit(isToday: boolean) {
  const [query] = useSearchParams()
  // No suggestions are wanted for another day. The limit says so, because the hook that takes it
  // has to run in every render.
  if (!isToday) return null
  return query.has('setupHandoff') ? 200 : fewSuggestions
}

/**
 * A page that is not there yet counts as well, for the card then shows that it is loading.
 */
const hasSomethingToShow = ({ page, discoveryMessage, issue, error }: TaskSuggestionsState) =>
  Boolean(!page || page.items.length || discoveryMessage || issue || error)

/** Tells the set-up what the user sees. */
function usePublishedTasks(
  page: WeekObligations | null,
  localDate: string | null,
  suggestions: TaskSuggestionsState | null,
  failure: string | null,
  refresh: () => void,
) {
  // Made once for each mounted panel, so that a withdrawal can name whose snapshot it means.
  const [owner] = useState(() => ({}))
  const found = suggestions?.page
  const refreshSuggestions = suggestions?.refresh
  const error = failure ?? (found ? null : (suggestions?.error ?? null))
  // Nothing is published before the tasks and any wanted suggestions are read, unless there is an
  // error to tell.
  const isKnown = (page && (found || !suggestions)) || error
  // As text, the list is compared by its content. The array is new in each render and would make
  // the effect withdraw and publish every time.
  const tasks = JSON.stringify(
    page && localDate
      ? tasksForLocalDate(page, localDate).map(({ obligationId, revision }) => ({
          id: obligationId,
          revision,
        }))
      : [],
  )
  useEffect(() => {
    if (!isKnown) return
    publishTodayTasksSnapshot({
      owner,
      localDate: localDate ?? '',
      tasks: JSON.parse(tasks),
      suggestions: found?.items.map(({ candidateId }) => candidateId) ?? [],
      error,
      retry() {
        refresh()
        refreshSuggestions?.()
      },
    })
    return () => withdrawTodayTasksSnapshot(owner)
  }, [owner, isKnown, localDate, tasks, found, error, refresh, refreshSuggestions])
}
