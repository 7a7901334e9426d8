/*
 * Shows the open tasks with a search field and four filters. The filter values live as state in
 * the view and go to the ledger hook together; the page it gives back is cut down to open tasks,
 * passed through the changes the user has made, grouped by day and handed to the list. Rows appear
 * only when both a page and the local date are there; until then the notice for unread tasks
 * stands in their place. While the page has a next cursor, a marker below the list asks for more.
 */
import { useEffect, useRef, useState } from 'react'
import type {
  ObligationDirection,
  ObligationScope,
  ObligationView,
} from '../../../../shared/records/tasks.ts'
import { Picker } from '../../shell/elements/Picker.tsx'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { TextField } from '../../shell/elements/TextField.tsx'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import styles from './LedgerView.module.css'
import { TaskList } from './TaskList.tsx'
import { SavedTasksNotice, UnreadTasks } from './TaskNotices.tsx'
import { groupTasksForDisplay } from './taskLists.ts'
import { useLedger } from './useLedger.ts'
import { useTaskChanges } from './useTaskChanges.ts'

/**
 * The entry with the empty value means no filter and is turned into an empty list before the
 * ledger is asked. With `satisfies`, each value is checked against the union but keeps its literal
 * type.
 */
const scopes = [
  { value: '', label: 'All scopes' },
  { value: 'interpersonal', label: 'Interpersonal' },
  { value: 'personal', label: 'Personal' },
  { value: 'project', label: 'Project' },
] satisfies { value: ObligationScope | ''; label: string }[]

const directions = [
  { value: '', label: 'All directions' },
  { value: 'owed_by_user', label: 'You owe' },
  { value: 'owed_to_user', label: 'Owed to you' },
  { value: 'self_assigned', label: 'Self assigned' },
] satisfies { value: ObligationDirection | ''; label: string }[]

/** Every open task, searched and filtered. */
export function LedgerView({ sourceSearch }: { sourceSearch: string }) {
  const { context } = useDashboardDate()
  // The prop only sets the first value. A later change of it doesn't reach the field while the
  // view stays mounted, so it can't overwrite what the user types.
  const [text, setText] = useState(sourceSearch)
  const [scope, setScope] = useState<ObligationScope | ''>('')
  const [direction, setDirection] = useState<ObligationDirection | ''>('')
  const [counterparty, setCounterparty] = useState('')
  const [project, setProject] = useState('')
  // Each picker yields one value at most, while the ledger takes lists: 'project' becomes
  // ['project'], and the empty choice becomes [].
  const { page, failure, refresh, readOn } = useLedger({
    text,
    scopes: scope ? [scope] : [],
    directions: direction ? [direction] : [],
    counterparty,
    project,
  })
  const changes = useTaskChanges(refresh)
  const today = context?.localDate
  // Stays empty until there is a page. The filter on state keeps out tasks that the page holds but
  // that are no longer open, and the completed list is left empty because this view has no such
  // section.
  const shown =
    page &&
    changes.over({
      open: page.items.filter(({ state }) => state === 'open'),
      completed: none,
      refreshedAt: page.readAt,
    })
  return (
    <>
      <search className={styles.filters}>
        <SearchField
          label="Search tasks"
          placeholder="Search"
          className={styles.search}
          maxLength={500}
          value={text}
          onChange={setText}
        />
        <Picker label="Scope" hiddenLabel options={scopes} value={scope} onChange={setScope} />
        <Picker
          label="Direction"
          hiddenLabel
          options={directions}
          value={direction}
          onChange={setDirection}
        />
        <TextField
          label="Counterparty"
          hiddenLabel
          placeholder="Person"
          maxLength={200}
          value={counterparty}
          onChange={({ target }) => setCounterparty(target.value)}
        />
        <TextField
          label="Project"
          hiddenLabel
          placeholder="Project"
          maxLength={200}
          value={project}
          onChange={({ target }) => setProject(target.value)}
        />
      </search>
      {shown && today ? (
        <>
          <TaskList
            localDate={today}
            signalDate={today}
            groups={groupTasksForDisplay(shown.open, today, false)}
            notice={failure && <SavedTasksNotice onRetry={refresh} />}
            changes={changes}
            onChanged={refresh}
          />
          {page.nextCursor && <ListEnd key={page.items.length} onReached={readOn} />}
        </>
      ) : (
        <UnreadTasks failure={failure} onRetry={refresh} />
      )}
    </>
  )
}

/**
 * One shared array, so it must not be changed in place. It is read only during rendering, when the
 * module has long been evaluated, and can therefore stand below its use.
 */
const none: ObligationView[] = []

/** Reads on when the user comes to the end of the list. */
function ListEnd({ onReached }: { onReached: () => void }) {
  const end = useRef<HTMLParagraphElement>(null)
  // An observer reports once right after it starts, then only when the crossing changes. If a
  // short batch leaves the marker in view, nothing would change and reading would stop; the key on
  // the item count, say from 50 to 100, mounts a new marker whose observer reports afresh.
  useEffect(() => {
    // The first report comes even when the marker is out of view, hence the check.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onReached(), {
      rootMargin: '400px',
    })
    // The paragraph is rendered unconditionally and effects run after the commit, so the ref is
    // set here.
    observer.observe(end.current!)
    // Also runs when the callback changes, after which a new observer may call at once; the
    // callback must therefore bear repeated calls.
    return () => observer.disconnect()
  }, [onReached])
  return (
    <p ref={end} role="status" className={styles.end}>
      Loading more tasks…
    </p>
  )
}
