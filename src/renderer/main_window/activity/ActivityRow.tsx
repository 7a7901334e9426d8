/*
 * Turns three kinds of record into rows of the same shape. ImportRow, RoutineRow and
 * HealthActivityRow each pick icon, outcome, title, text and time from their record, and the
 * private ActivityRow alone knows the markup.
 */
import {
  ClipboardCheck,
  Download,
  HeartPulse,
  type LucideIcon,
  Scale,
  TriangleAlert,
  Undo2,
  Wrench,
} from 'lucide-react'
import type { ImportReceipt } from '../../../shared/records/conversationImports.ts'
import type { HealthActivityEvent } from '../../../shared/records/memoryHealth.ts'
import type { RoutineOccurrence } from '../../../shared/records/routineOccurrence.ts'
import { importCountsText } from '../conversations/import/importCountsText.ts'
import { useTimeFormat } from '../shell/state/useTimeFormat.ts'
import styles from './ActivityRow.module.css'
import { routineRunTitle } from './activityFacts.ts'

/**
 * The outcomes of health events serve for all rows; imports and routines are mapped onto them.
 */
interface Props {
  icon: LucideIcon
  outcome: HealthActivityEvent['outcome']
  title: string
  text: string
  time: string
}

/**
 * The time is given twice: unchanged for machines, and formatted for the reader.
 */
function ActivityRow({ icon: Icon, outcome, title, text, time }: Props) {
  const format = useTimeFormat()
  return (
    <li className={styles.row} data-outcome={outcome}>
      <Icon size={16} strokeWidth={1.75} aria-hidden />
      <h3>{title}</h3>
      <time dateTime={time}>{format(time, 'dateTime')}</time>
      <p>{text}</p>
    </li>
  )
}

/**
 * One failed or incompatible conversation marks the whole batch as failed, even if 99 others went
 * well. An undone batch keeps its outcome and says so in its text.
 */
export function ImportRow({ receipt }: { receipt: ImportReceipt }) {
  const { failedCount, incompatibleCount, undoneAt, completedAt } = receipt
  return (
    <ActivityRow
      icon={Download}
      outcome={failedCount + incompatibleCount > 0 ? 'failed' : 'completed'}
      title="Conversation import batch"
      text={importCountsText([receipt], 'already current') + (undoneAt ? ' · undone' : '')}
      time={completedAt}
    />
  )
}

/**
 * Any state but completed is drawn as failed. An occurrence without a completion time shows when
 * it was scheduled.
 */
export function RoutineRow({ occurrence }: { occurrence: RoutineOccurrence }) {
  const { routineIds, message, state, completedAt, scheduledFor } = occurrence
  return (
    <ActivityRow
      icon={ClipboardCheck}
      outcome={state === 'completed' ? 'completed' : 'failed'}
      title={routineRunTitle(routineIds)}
      text={message}
      time={completedAt ?? scheduledFor}
    />
  )
}

/**
 * Types without an entry fall back to the HeartPulse icon.
 */
const healthIcons: Partial<Record<HealthActivityEvent['type'], LucideIcon>> = {
  repair: Wrench,
  rollback: Undo2,
  adjudication: Scale,
  exception: TriangleAlert,
}

export function HealthActivityRow({ event }: { event: HealthActivityEvent }) {
  const { type, outcome, title, detail, occurredAt } = event
  return (
    <ActivityRow
      icon={healthIcons[type] ?? HeartPulse}
      outcome={outcome}
      title={title}
      text={detail}
      time={occurredAt}
    />
  )
}
