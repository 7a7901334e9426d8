/*
 * Draws one routine of the library as a list row with its name, schedule, next run and latest
 * result, a switch for the schedule and a button that runs, retries or reviews. Everything shown
 * comes from one entry and the shared actions. The row keeps no state of its own, so a press
 * changes it only when the parent hands down a new entry or new actions. The name and the result
 * are opened through a button laid over their texts.
 */
import {
  Brain,
  BriefcaseBusiness,
  CalendarDays,
  ListChecks,
  type LucideIcon,
  Mail,
  Newspaper,
  Target,
} from 'lucide-react'
import type { RoutineId } from '../../../../shared/records/routines.ts'
import { occurrenceTime } from '../../../../shared/routines/buildRoutineIssues.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { OutcomeBadge } from '../../shell/routines/OutcomeBadge.tsx'
import { routineCategory } from '../../shell/routines/routineLabels.ts'
import { routineRunStatus, routineRunStatusLabel } from '../../shell/routines/runStatus.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import type { RoutineActions } from '../useRoutineActions.ts'
import type { RoutineLibraryEntry } from './libraryEntries.ts'
import styles from './RoutineLibrary.module.css'
import { scheduleSummary } from './scheduleSummary.ts'

/**
 * Keyed by what routineCategory returns. The lookup in RoutineRow asserts a match, so a new
 * category needs its icon here first, or React is given undefined as a component and throws.
 */
const icons: Record<string, LucideIcon> = {
  Briefing: Newspaper,
  Calendar: CalendarDays,
  Email: Mail,
  LinkedIn: BriefcaseBusiness,
  Memory: Brain,
  Priorities: Target,
  Tasks: ListChecks,
}

interface Props {
  entry: RoutineLibraryEntry
  actions: RoutineActions
  onOpen: (routineId: RoutineId) => void
  onOpenRun: (occurrenceId: string) => void
  onReview: () => void
}

export function RoutineRow({ entry, actions, onOpen, onOpenRun, onReview }: Props) {
  const formatTime = useTimeFormat()
  const { definition, preference, nextOccurrence } = entry
  const { id, title } = definition
  // Set while a switch is being saved. The row it names shows the value the user wants instead of
  // the stored one, and the switches of all rows stay locked until it is null again.
  const { switching } = actions
  const { enabled, schedule } = preference
  const category = routineCategory(definition)
  const Icon = icons[category]!
  // Stays null without a next occurrence, which the cell turns into "Not scheduled". A paused
  // routine says "Paused" even if a time is known.
  const time = nextOccurrence && formatTime(nextOccurrence, 'weekdayDateTime')
  return (
    <li className={styles.row}>
      <div className={styles.name}>
        <span className={styles.tile}>
          <Icon size={18} strokeWidth={1.75} aria-hidden />
        </span>
        <strong>{title}</strong>
        <small>
          {category} · {scheduleSummary(schedule)}
        </small>
        <CoveringButton label={`Configure ${title}`} onClick={() => onOpen(id)} />
      </div>
      <span className={styles.next} data-paused={!enabled || undefined}>
        <span className={styles.label}>Next run </span>
        {enabled ? (time ?? 'Not scheduled') : 'Paused'}
      </span>
      <LatestResult entry={entry} onOpenRun={onOpenRun} />
      <Checkbox
        role="switch"
        className={styles.switch}
        label={<span className="visuallyHidden">Enable {title}</span>}
        title={enabled ? 'Pause schedule' : 'Enable schedule'}
        checked={switching?.routineId === id ? switching.enabled : enabled}
        disabled={switching !== null}
        onChange={({ target }) => actions.setEnabled(id, target.checked)}
      />
      <RunButton entry={entry} actions={actions} onReview={onReview} />
    </li>
  )
}

function LatestResult({ entry, onOpenRun }: Pick<Props, 'entry' | 'onOpenRun'>) {
  const formatTime = useTimeFormat()
  const { definition, lastOccurrence: last, recoveringAutomatically, recoveryPending } = entry
  // Either kind of recovery replaces the outcome of the last run by "retrying" and drops the
  // tooltip with its summary. With both flags set, the text speaks of the automatic retry.
  const isRecovering = recoveringAutomatically || recoveryPending
  // False stands where RunButton passes whether the routine is active: this cell describes the
  // last finished run, even while another one is running.
  const status = routineRunStatus(false, last)
  const { label, summary } = routineRunStatusLabel(status, last)
  const { title } = definition
  return (
    <div className={styles.result} title={isRecovering ? undefined : (summary ?? undefined)}>
      <OutcomeBadge outcome={isRecovering ? 'retrying' : status} />
      <span>
        {recoveringAutomatically
          ? 'Retrying automatically'
          : recoveryPending
            ? 'Remaining work pending'
            : label}
      </span>
      <small>{last ? formatTime(occurrenceTime(last), 'weekdayDateTime') : '—'}</small>
      <CoveringButton
        label={last ? `View ${title} run details` : `${title}: Not run yet`}
        disabled={!last}
        onClick={() => last && onOpenRun(last.occurrenceId)}
      />
    </div>
  )
}

interface CoveringProps {
  label: string
  disabled?: boolean
  onClick: () => void
}

/** Lies over the texts that say what it is about, so that they can be pressed and still be read. */
function CoveringButton({ label, ...button }: CoveringProps) {
  // The button has no text of its own, so its name comes from aria-label alone. The spread adds
  // onClick and disabled.
  return <button type="button" className={styles.cover} aria-label={label} {...button} />
}

function RunButton({ entry, actions, onReview }: Pick<Props, 'entry' | 'actions' | 'onReview'>) {
  const { definition, lastOccurrence: last, running, queued, issueCount } = entry
  const { recoveringAutomatically, recoveryPending } = entry
  const { starting } = actions
  // Recovery counts as active for the status, but it doesn't lock the button: only a running or
  // queued run, or a start under way, does that.
  const isActive = running || recoveringAutomatically || recoveryPending
  const { retryable } = routineRunStatusLabel(routineRunStatus(isActive, last), last)
  // An absent count doesn't say that nothing is left to retry.
  const canRetry = retryable && last !== null && issueCount !== 0
  // With an issueCount of 2 the button reviews. With 0 it offers "Run now", even if the last run
  // is retryable. With undefined, a retryable last run offers "Retry".
  const needsUser = Boolean(issueCount)
  // The first match wins. "Queuing…" shows only on the routine that is being started, although a
  // start disables the button of every row.
  const label = () => {
    if (running) return 'Running'
    if (queued) return 'Queued'
    if (starting === definition.id) return 'Queuing…'
    if (needsUser) return 'Review issue'
    return canRetry ? 'Retry' : 'Run now'
  }
  // Decides in the same order as the last labels, so that a press does what the button says. The
  // labels before them need no branch here, as the button is disabled then.
  const press = () => {
    if (needsUser) onReview()
    else if (canRetry) actions.retry(last)
    else actions.runNow(definition.id)
  }
  return (
    <Button
      kind={needsUser && !running && !queued ? 'plain' : 'quiet'}
      small
      className={styles.run}
      busy={running}
      disabled={running || queued || starting !== null}
      onClick={press}
    >
      {label()}
    </Button>
  )
}
