/*
 * Shows one event of a run as a row with a symbol, a title, its time and, unless it is blank, a
 * body; the wording and the symbol are chosen by helpers.
 */
import type { RunEvent } from '../../../../shared/records/runs.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './RunEventRow.module.css'
import { runEventLabel } from './runEventLabel.ts'
import { runEventSymbol } from './runEventSymbol.ts'

interface Props {
  event: RunEvent
  assistantName: string
}

/** One thing that happened in a run. */
export function RunEventRow({ event, assistantName }: Props) {
  const format = useTimeFormat()
  // Stands after the hook, since React needs the same hooks on each render.
  if (event.type === 'token-usage') return null
  const { title, body } = runEventLabel(event, assistantName)
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const Icon = runEventSymbol(event)
  // What the user has stopped or redirected did not go wrong.
  const isFailure = event.type === 'failed' && !['cancelled', 'redirected'].includes(event.code)
  return (
    <article className={styles.row} data-failed={isFailure}>
      <Icon size={16} strokeWidth={1.75} aria-hidden />
      <h3>{title}</h3>
      <time dateTime={event.occurredAt}>{format(event.occurredAt, 'time')}</time>
      {body.trim() && <p>{body}</p>}
    </article>
  )
}
