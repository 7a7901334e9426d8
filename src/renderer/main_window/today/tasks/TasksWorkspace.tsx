/*
 * Shows the tabs and below them the one task view that is chosen. The choice is not kept here: a
 * press goes to the caller, and the new view comes back as a prop. The view of today is built here
 * as well; it reads its tasks, lays the user's changes over them and groups the open ones.
 */
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import type { TaskView } from '../session/TodaySession.tsx'
import { LedgerView } from './LedgerView.tsx'
import { TaskBatchReview } from './TaskBatchReview.tsx'
import { TaskList } from './TaskList.tsx'
import { SavedTasksNotice, UnreadTasks } from './TaskNotices.tsx'
import styles from './TasksWorkspace.module.css'
import { groupTasksForDisplay } from './taskLists.ts'
import { useTaskChanges } from './useTaskChanges.ts'
import { useTaskReading } from './useTaskReading.ts'
import { WeekTasksView } from './WeekTasksView.tsx'

interface Props {
  /** Null lets the user begin with the week. */
  view: TaskView | null
  onViewChange: (view: TaskView) => void
  /** The text of one task that the user came to find. */
  sourceSearch: string
}

/**
 * The view "today" has no tab. It can still be given as a prop, and then no tab is marked as
 * current.
 */
const tabs = [
  ['week', 'Week'],
  ['ledger', 'Ledger'],
  ['review', 'Review'],
] as const

/** All tasks, by day or searched, and those that wait for the user's review. */
export function TasksWorkspace({ view, onViewChange, sourceSearch }: Props) {
  const shown = view ?? 'week'
  // The ledger has the search text as its key, so another text mounts it anew and drops what it
  // held. The review takes the text as a plain prop and keeps its state.
  return (
    <section aria-label="Tasks" className={styles.workspace}>
      <nav aria-label="Task views" className={styles.views}>
        {tabs.map(([id, label]) => (
          <button
            key={id}
            type="button"
            aria-current={id === shown ? 'page' : undefined}
            onClick={() => onViewChange(id)}
          >
            {label}
          </button>
        ))}
      </nav>
      {shown === 'today' && <TodayTasksView />}
      {shown === 'week' && <WeekTasksView />}
      {shown === 'ledger' && <LedgerView key={sourceSearch} sourceSearch={sourceSearch} />}
      {shown === 'review' && <TaskBatchReview sourceSearch={sourceSearch} />}
    </section>
  )
}

function TodayTasksView() {
  const { value, failure, refresh } = useTaskReading(
    'tasks of today',
    BridgeClient.todayObligations,
  )
  const changes = useTaskChanges(refresh)
  // Only tasks that were never read give way to this. If there is a value as well as a failure,
  // the list stays and a warning stands with it.
  if (!value) return <UnreadTasks failure={failure} onRetry={refresh} />
  const { localDate, open, completed } = changes.over(value)
  return (
    <TaskList
      localDate={localDate}
      signalDate={localDate}
      groups={groupTasksForDisplay(open, localDate, false)}
      completed={completed}
      notice={failure && <SavedTasksNotice onRetry={refresh} />}
      changes={changes}
      onChanged={refresh}
    />
  )
}
