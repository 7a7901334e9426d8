import styles from './OutcomeBadge.module.css'
import type { RunOutcome } from './routineLabels.ts'

type ShownOutcome = RunOutcome | 'never-run' | 'retrying'

const looks: Partial<Record<ShownOutcome, string>> = {
  completed: 'good',
  partial: 'warning',
  recovered: 'warning',
  failed: 'danger',
  blocked: 'danger',
  running: 'running',
  retrying: 'retrying',
  'never-run': 'waiting',
  queued: 'waiting',
  'waiting-for-network': 'waiting',
  'waiting-for-capacity': 'waiting',
  'waiting-for-idle': 'waiting',
}

/**
 * The one mark for the state of a run: a full dot has ended, a ring waits, and a pulse runs. It only
 * repeats the word that stands beside it.
 */
export function OutcomeBadge({ outcome }: { outcome: ShownOutcome }) {
  return <span className={styles.badge} data-look={looks[outcome] ?? 'ended'} aria-hidden />
}
