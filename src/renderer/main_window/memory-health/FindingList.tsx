/*
 * Renders the findings of one lane with search and status filters, the priority switch for issues,
 * and the texts for an empty list. The view is owned by the caller: each control hands back a copy
 * with its own part changed, and the new view returns through the props. Rows come from the result
 * of useFindings, and the fingerprint serves both as the row key and as the mark of the selected
 * one. When no row is left, the view decides which explanation is shown.
 */
import { findingMeaning } from '../../../shared/health/findingMeaning.ts'
import type { HealthFinding, HealthQueryPage } from '../../../shared/records/memoryHealth.ts'
import { Button } from '../shell/elements/Button.tsx'
import { EmptyState } from '../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../shell/elements/LoadingPanel.tsx'
import { Picker } from '../shell/elements/Picker.tsx'
import { SearchField } from '../shell/elements/SearchField.tsx'
import { SegmentedControl } from '../shell/elements/SegmentedControl.tsx'
import { countLabel } from '../shell/helpers/countLabel.ts'
import styles from './FindingList.module.css'
import {
  deltaFilters,
  findingDeltaLabel,
  type HealthFocus,
  type HealthView,
} from './healthLanes.ts'
import type { useFindings } from './useFindings.ts'
import { useRowFocus } from './useRowFocus.ts'

interface Props {
  view: HealthView
  /**
   * Shown only when the attention filter leaves the list empty, to say how much it hides.
   */
  findings: ReturnType<typeof useFindings>
  /** How many findings the lane has, whatever the filters. */
  total: number
  /**
   * The fingerprint of the selected finding, or null when none is.
   */
  selected: string | null
  onChangeView: (view: HealthView) => void
  onSelect: (finding: HealthFinding) => void
}

/** The findings of a lane, to be filtered and chosen from. */
export function FindingList({ view, findings, total, selected, onChangeView, onSelect }: Props) {
  // Missing items mean that the findings are still loading, an empty array means that nothing
  // matched; the two must stay apart, or the empty text would show during a load. The button for
  // more rows appears only while loadMore is given.
  const { items, loadMore } = findings
  // The list element takes both the ref and the focus handler from this hook, which also needs the
  // items and the selection; they belong together on the same ul.
  const { list, onFocus } = useRowFocus(items, selected)
  return (
    <div className={styles.findings}>
      <div className={styles.filters}>
        <SearchField
          label="Search findings"
          placeholder="Search findings"
          maxLength={500}
          value={view.text}
          onChange={(text) => onChangeView({ ...view, text })}
        />
        <Picker
          label="Filter findings by status"
          hiddenLabel
          options={deltaFilters}
          value={view.delta}
          onChange={(delta) => onChangeView({ ...view, delta })}
        />
      </div>
      {!items && <LoadingPanel>Loading findings…</LoadingPanel>}
      {items?.length === 0 && (
        <NoFindings
          view={view}
          total={total}
          onShowAll={() => onChangeView({ ...view, delta: 'all' })}
        />
      )}
      <ul ref={list} aria-label="Findings" className={styles.list} onFocus={onFocus}>
        {items?.map((finding) => (
          <li key={finding.fingerprint}>
            <FindingRow
              finding={finding}
              isSelected={finding.fingerprint === selected}
              onSelect={() => onSelect(finding)}
            />
          </li>
        ))}
      </ul>
      {loadMore && (
        <Button className={styles.more} onClick={loadMore}>
          Load 50 more
        </Button>
      )}
    </div>
  )
}

interface RowProps {
  finding: HealthFinding
  isSelected: boolean
  onSelect: () => void
}

function FindingRow({ finding, isSelected, onSelect }: RowProps) {
  const { title, delta, evidenceClass, referenceCount, subjects, ruleId } = finding
  // A reference count of 0 or none falls through to the path of the first subject, so a finding
  // without a count needs at least one subject. With a count of 3 the row speaks of affected
  // memories instead.
  const where = referenceCount
    ? countLabel(referenceCount, 'affected memory', 'affected memories')
    : subjects[0]!.path
  return (
    <button type="button" className={styles.row} aria-pressed={isSelected} onClick={onSelect}>
      <strong>{title}</strong>
      <small data-class={evidenceClass}>{findingDeltaLabel(delta)}</small>
      <span>
        {where} · {findingMeaning(ruleId)}
      </span>
    </button>
  )
}

interface TriageProps extends Pick<Props, 'view' | 'onChangeView'> {
  triage: HealthQueryPage['triage']
}

/** Parts the issues by how much they matter. */
export function HealthTriage({ view, triage, onChangeView }: TriageProps) {
  // Choosing another priority also sets the status filter back to 'all', so a narrow status chosen
  // earlier does not empty the new group.
  return (
    <div className={styles.triage}>
      <SegmentedControl
        label="Issue priority"
        options={focusOptions(triage)}
        value={view.focus}
        onChange={(focus) => onChangeView({ ...view, focus, delta: 'all' })}
      />
    </div>
  )
}

function focusOptions(triage: HealthQueryPage['triage']) {
  // Before the triage arrives the labels carry an ellipsis, so that an unknown number is not read
  // as 0. The 'all' option has no number of its own.
  const count = (focus: 'priority' | 'active' | 'generated') =>
    triage ? triage[focus].toLocaleString() : '…'
  // The type keeps each value a HealthFocus; inferred as plain strings, they could not be put into
  // the view.
  const options: { value: HealthFocus; label: string }[] = [
    { value: 'priority', label: `Priority issues ${count('priority')}` },
    { value: 'active', label: `Other memory issues ${count('active')}` },
    { value: 'generated', label: `Generated material ${count('generated')}` },
    { value: 'all', label: 'All issues' },
  ]
  return options
}

function NoFindings({
  view,
  total,
  onShowAll,
}: Pick<Props, 'view' | 'total'> & { onShowAll: () => void }) {
  const { lane, focus, delta, text } = view
  // This case comes first because the filter itself may be what empties the list, in whichever
  // lane.
  if (delta === 'attention') {
    const kind = lane === 'candidate' ? 'review items' : 'issues'
    // With a total of 12 in the candidate lane this offers "12 existing review items." and a
    // button that lifts the filter. With 0 it is false, and spreading false adds no props, so only
    // the title remains.
    const rest = total > 0 && {
      text: `${total.toLocaleString()} existing ${kind}.`,
      actionLabel: 'Show all',
      onAction: onShowAll,
    }
    return <EmptyState title="Nothing new in this lane" {...rest} />
  }
  if (lane === 'suppressed' && !text) return <EmptyState title="Nothing dismissed" />
  // Only an empty priority group without a search is good news; with search text the same
  // emptiness just means that nothing matched.
  const isCalm = lane === 'certain' && focus === 'priority' && !text
  return <EmptyState title={isCalm ? 'No priority issues' : 'No matching findings'} />
}
