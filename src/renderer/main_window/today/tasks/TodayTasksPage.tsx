/*
 * Settles which task view is open and hands it to the workspace. A view named in the query wins
 * over the one in the session, and the result is written to the session, so that a later visit
 * without a query finds it.
 */
import { useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { type TaskView, useTodaySession } from '../session/TodaySession.tsx'
import { useScrollRestore } from '../session/useScrollRestore.ts'
import { TasksWorkspace } from './TasksWorkspace.tsx'

const taskViews: TaskView[] = ['today', 'week', 'ledger', 'review']

/** The view of all tasks, which the path or the last visit names. */
export function TodayTasksPage() {
  const { state, update } = useTodaySession()
  const [query, setQuery] = useSearchParams()
  // An unknown name in the query counts like a missing one.
  const view = taskViews.find((view) => view === query.get('taskView')) ?? state.taskView
  useEffect(() => {
    // Giving back the same object leaves the session as it was when the view is already stored.
    update((state) => (state.taskView === view ? state : { ...state, taskView: view }))
  }, [update, view])
  useScrollRestore('tasks', true)

  const chooseView = (view: TaskView) =>
    setQuery(
      (query) => {
        query.set('view', 'tasks')
        query.set('taskView', view)
        // A search text belongs to the link it came with, so choosing a tab drops it.
        query.delete('taskSearch')
        return query
      },
      { replace: true },
    )
  return (
    <TasksWorkspace
      view={view}
      onViewChange={chooseView}
      sourceSearch={query.get('taskSearch') ?? ''}
    />
  )
}
