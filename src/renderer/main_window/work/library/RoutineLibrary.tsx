/*
 * Lists the routines with search, filter, category and sort order, all kept as local state. Each
 * render filters and sorts the entries anew, then passes them through useSteadyRows, so that the
 * rows on screen can lag behind the latest order while the list is held. The pickers and the menu
 * write to the same state and so stay in step. The recovery count and the categories come from all
 * entries, not from those shown.
 */
import { Check, ListFilter, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { RoutineId } from '../../../../shared/records/routines.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Menu } from '../../shell/elements/Menu.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { routineCategory } from '../../shell/routines/routineLabels.ts'
import type { RoutineActions } from '../useRoutineActions.ts'
import {
  filterAndSortRoutines,
  type RoutineFilter,
  type RoutineOrder,
} from './filterAndSortRoutines.ts'
import { type RoutineLibraryEntry, routineNeedsRecovery } from './libraryEntries.ts'
import styles from './RoutineLibrary.module.css'
import { RoutineRow } from './RoutineRow.tsx'

/**
 * Used for the picker as well as the menu, so both offer the same orders.
 */
const orders: { value: RoutineOrder; label: string }[] = [
  { value: 'last', label: 'Latest result — newest first' },
  { value: 'next', label: 'Next run — soonest first' },
  { value: 'name', label: 'Name' },
]
/**
 * Both the starting choice and what 'Clear filters' goes back to. The order isn't part of it, so
 * clearing leaves the sorting alone.
 */
const all = { text: '', filter: 'all' as RoutineFilter, category: 'all' }

/**
 * Apart from entries, all of this is passed on to each row as it is.
 */
interface Props {
  entries: RoutineLibraryEntry[]
  actions: RoutineActions
  onOpen: (routineId: RoutineId) => void
  onOpenRun: (occurrenceId: string) => void
  /** Leads to what needs the user. */
  onReview: () => void
}

/** All routines with their times, results and switches. */
export function RoutineLibrary({ entries, ...row }: Props) {
  const [choice, setChoice] = useState(all)
  const [order, setOrder] = useState<RoutineOrder>('last')
  const { text, filter, category } = choice
  // Merges a change into the choice, so that picking a category keeps the search text and the
  // filter.
  const choose = (change: Partial<typeof all>) => setChoice({ ...choice, ...change })

  const found = filterAndSortRoutines(entries, { ...choice, order })
  // The end of a run gives its routine a new place, which must not come under the pointer.
  const hold = useListHold(JSON.stringify([choice, order]))
  // useSteadyRows takes groups, so the routines go in as a single nameless one, and its items are
  // read back below. Rows are told apart by the routine id, which stays the same when their order
  // changes.
  const [shown] = useSteadyRows(
    [{ name: '', items: found }],
    ({ definition }) => definition.id,
    hold.isHeld,
    entries,
  )
  // Should no group come back, the list counts as empty and a message takes its place.
  const items = shown?.items ?? []
  // Counted over all entries, so the number stays the same whatever search or filter is on.
  const waiting = entries.filter(routineNeedsRecovery).length
  // A Set, as several routines can share a category: three routines in the categories B, A and B
  // give the choices 'All categories', A and B.
  const names = new Set(entries.map(({ definition }) => routineCategory(definition)))
  const categories = [
    { value: 'all', label: 'All categories' },
    ...[...names].sort().map((name) => ({ value: name, label: name })),
  ]
  return (
    <section aria-label="Automated routines" className={styles.library}>
      <div className={styles.toolbar}>
        <SearchField
          label="Search routines"
          placeholder="Search routines"
          className={styles.search}
          value={text}
          onChange={(text) => choose({ text })}
        />
        <SegmentedControl
          label="Filter routines"
          options={[
            { value: 'all', label: 'All' },
            { value: 'enabled', label: 'Enabled' },
            { value: 'paused', label: 'Paused' },
            {
              value: 'attention',
              label: `Needs recovery ${waiting}`,
              icon: waiting > 0 && <TriangleAlert size={14} className={styles.alert} aria-hidden />,
            },
          ]}
          value={filter}
          onChange={(filter) => choose({ filter })}
        />
        <div className={styles.choices}>
          <Picker
            label="Category"
            hiddenLabel
            options={categories}
            value={category}
            onChange={(category) => choose({ category })}
          />
          <Picker label="Sort by" hiddenLabel options={orders} value={order} onChange={setOrder} />
        </div>
        <Menu
          label="Sort and filter"
          align="end"
          items={[
            ...categories.map(({ value, label }) => ({
              label,
              icon: value === category ? <Check size={16} /> : <span />,
              // Categories and orders share one menu, so two items can carry a check at once, one
              // of each kind.
              onChoose: () => choose({ category: value }),
            })),
            ...orders.map(({ value, label }) => ({
              label,
              icon: value === order ? <Check size={16} /> : <span />,
              // Goes around choose, as the order is kept apart from the filters.
              onChoose: () => setOrder(value),
            })),
          ]}
          renderButton={(button) => (
            <Button
              {...button}
              className={styles.choiceMenu}
              icon={<ListFilter size={16} aria-hidden />}
            >
              Sort & filter
            </Button>
          )}
        />
      </div>
      <p role="status" className="visuallyHidden">
        {items.length === entries.length
          ? countLabel(entries.length, 'routine')
          : `${items.length} of ${countLabel(entries.length, 'routine')}`}
      </p>
      <div className={styles.headings} aria-hidden>
        <span>Routine</span>
        <span>Next run</span>
        <span>Latest result</span>
        <span>Controls</span>
      </div>
      <ul {...hold.area}>
        {items.map((entry) => (
          <RoutineRow key={entry.definition.id} entry={entry} {...row} />
        ))}
      </ul>
      {items.length === 0 && (
        <div className={styles.empty}>
          <p>{entries.length ? 'No routines match these filters.' : 'No routines available.'}</p>
          {entries.length > 0 && <Button onClick={() => setChoice(all)}>Clear filters</Button>}
        </div>
      )}
    </section>
  )
}
