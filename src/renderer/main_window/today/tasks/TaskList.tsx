import { ListChecks, Plus } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import type { ObligationView } from '../../../../shared/records/tasks.ts'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { HeadButton } from '../../shell/elements/HeadButton.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import type { RowGroup } from '../../shell/elements/keepPlaces.ts'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { PanelHeaderActions } from '../panel/PanelHeaderActions.tsx'
import { TodayHead } from '../TodayHead.tsx'
import { QuickAddTask } from './QuickAddTask.tsx'
import styles from './TaskList.module.css'
import { TaskRow } from './TaskRow.tsx'
import { taskId } from './taskLists.ts'
import type { TaskChanges } from './useTaskChanges.ts'

const TaskEditorDialog = loadLate(
  async () => (await import('./TaskEditorDialog.tsx')).TaskEditorDialog,
)

interface Props {
  /** The day that is shown. */
  localDate: string
  /** Today: what is past due is so by this day, and nothing new is planned before it. */
  signalDate: string
  /** The open tasks below their headings. */
  groups: readonly RowGroup<ObligationView>[]
  completed?: readonly ObligationView[]
  /** In a panel of the overview. */
  isCompact?: boolean
  /** Something else stands below the tasks, so that their absence says enough. */
  hideEmpty?: boolean
  /** What went wrong; it stands at the end, where it moves no row. */
  notice?: ReactNode
  /** Draws what stands below the tasks, and keeps its places together with them. */
  renderSuggestions?: (isHeld: boolean) => ReactNode
  changes: TaskChanges
  /** The lists are to be read again. */
  onChanged: () => void
}

const completedGroup = 'Completed'

/** Tasks under their headings, which can be ticked off, changed and added. */
export function TaskList({
  localDate,
  signalDate,
  groups: present,
  completed = [],
  isCompact = false,
  hideEmpty = false,
  notice,
  renderSuggestions,
  changes,
  onChanged,
}: Props) {
  const [isAdding, setAdding] = useState(false)
  const [edited, setEdited] = useState<string | null>(null)
  const { isHeld, area, letGo } = useListHold(`${localDate} ${signalDate}`)
  const groups = useSteadyRows(
    [...present, { name: completedGroup, items: completed }],
    taskId,
    isHeld,
    changes.tasks,
  )
  const done = groups.find(({ name }) => name === completedGroup)!.items
  const isEmpty = groups.every(({ items }) => items.length === 0)
  const showsEmpty = groups.length === 1 && !hideEmpty
  const nothing = done.length > 0 ? 'All clear.' : 'No tracked tasks.'
  useReportPanelEmpty(isCompact && isEmpty && !hideEmpty && !isAdding && !notice)

  // In a panel, the panel's own heading is above.
  const Heading = isCompact ? 'h3' : 'h2'
  const toggle = useRef<HTMLButtonElement>(null)
  const toggleAdding = {
    ref: toggle,
    'aria-expanded': isAdding,
    onClick: () => setAdding(!isAdding),
  }
  const endAdding = () => {
    setAdding(false)
    toggle.current?.focus()
  }
  const row = (task: ObligationView) => (
    <TaskRow
      key={task.obligationId}
      task={task}
      signalDate={signalDate}
      changes={changes}
      onEdit={({ obligationId }) => setEdited(obligationId)}
    />
  )
  return (
    <div className={styles.list} data-compact={isCompact || undefined}>
      {isCompact ? (
        <PanelHeaderActions>
          <IconButton label="Add task" icon={<Plus size={16} />} small {...toggleAdding} />
        </PanelHeaderActions>
      ) : (
        <TodayHead>
          <HeadButton label="Add task" icon={<Plus size={16} aria-hidden />} {...toggleAdding} />
        </TodayHead>
      )}
      {isAdding && (
        <QuickAddTask
          // What is planned for a day that has passed would be past due at once.
          localDate={localDate < signalDate ? signalDate : localDate}
          onAdded={(task) => {
            changes.keep(task)
            endAdding()
            letGo()
            onChanged()
          }}
          onClose={endAdding}
        />
      )}
      <div className={styles.rows} {...area}>
        {groups
          .filter(({ name }) => name !== completedGroup)
          .map(({ name, items }) => (
            <section key={name} aria-label={name}>
              <Heading data-name={name}>{name}</Heading>
              <ul>{items.map(row)}</ul>
            </section>
          ))}
        {renderSuggestions?.(isHeld)}
        {showsEmpty && isCompact && (
          <div className={styles.empty}>
            <EmptyPanel icon={ListChecks}>{nothing}</EmptyPanel>
          </div>
        )}
        {showsEmpty && !isCompact && (
          <EmptyState icon={<ListChecks size={24} strokeWidth={1.5} />} title={nothing} />
        )}
        {done.length > 0 && (
          <Disclosure title={`Completed ${done.length}`} className={styles.completed}>
            {() => <ul>{done.map(row)}</ul>}
          </Disclosure>
        )}
      </div>
      {notice && <div className={styles.notice}>{notice}</div>}
      {edited && (
        <TaskEditorDialog taskId={edited} onClose={() => setEdited(null)} onSaved={onChanged} />
      )}
    </div>
  )
}
