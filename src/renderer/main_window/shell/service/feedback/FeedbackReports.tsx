/*
 * Lists the reports that were handed over, each with its status and, where present, its reference.
 * A failed one can be taken back into the form, which the parent does through onRevise.
 */
import { useId } from 'react'
import type { FeedbackOutboxView } from '../../../../../shared/records/feedback.ts'
import { Button } from '../../elements/Button.tsx'
import { StatusPill } from '../../elements/StatusPill.tsx'
import styles from './FeedbackReports.module.css'

interface Props {
  reports: FeedbackOutboxView[]
  /** The form is free to take a report back. */
  canRevise: boolean
  /**
   * Replaces the draft in the form, which is why the form allows it only while its description is
   * blank and nothing is running.
   */
  onRevise: (id: string) => void
}

/**
 * Needs an entry for each status a report can have, since the list looks up tone and label without
 * a fallback.
 */
const statuses = {
  waiting: { tone: 'neutral', label: 'Waiting to send' },
  failed: { tone: 'danger', label: 'Could not submit' },
  submitted: { tone: 'good', label: 'Submitted' },
} as const

export function FeedbackReports({ reports, canRevise, onRevise }: Props) {
  const headingId = useId()
  return (
    <section className={styles.reports} aria-labelledby={headingId}>
      <h3 id={headingId}>Your reports</h3>
      <ul>
        {reports.map(({ id, status, reference, failure }) => (
          <li key={id}>
            <StatusPill tone={statuses[status].tone}>{statuses[status].label}</StatusPill>
            {reference && <span>{reference}</span>}
            {failure && (
              <p>Review the report before trying again. The service did not accept it.</p>
            )}
            {status === 'failed' && (
              <Button small disabled={!canRevise} onClick={() => onRevise(id)}>
                Edit and try again
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}
