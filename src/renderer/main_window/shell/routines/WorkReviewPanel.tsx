/*
 * Reads the routine overview and sums it up in two figures and a line on running routines. Both
 * figures are buttons that call the same `onOpen`. Until the overview is there, the figures are
 * unknown rather than zero.
 */
import { useRoutineOverview } from '../state/useRoutineOverview.ts'
import styles from './WorkReviewPanel.module.css'

/** How much in Work waits for the user, and what runs now. */
export function WorkReviewPanel({ onOpen }: { onOpen: () => void }) {
  const { value: overview } = useRoutineOverview()
  // Decisions that can't be read count as unknown, so that a stale or empty count isn't taken for
  // "nothing to decide".
  const decisions = overview?.decisionsUnavailable ? undefined : overview?.pendingDecisionCount
  // `active` also holds runs that only wait, so the state has to be checked.
  const running = overview?.active.filter(({ state }) => state === 'running').length ?? 0
  return (
    // biome-ignore lint/a11y/useSemanticElements: two figures are no form.
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the dashboard leads the focus to it.
    <div role="group" aria-label="Maintenance summary" tabIndex={0} className={styles.panel}>
      <Figure value={decisions} caption="Needs your decision" onOpen={onOpen} />
      <Figure value={overview?.attentionCount} caption="Needs recovery" onOpen={onOpen} />
      {running > 0 && (
        <p className={styles.running}>
          {running === 1
            ? 'A routine is running locally now.'
            : `${running} routines are running locally now.`}
        </p>
      )}
    </div>
  )
}

interface FigureProps {
  value: number | undefined
  caption: string
  onOpen: () => void
}

/**
 * 0 is shown as "0" and an unknown value as "—"; neither is marked as waiting.
 */
function Figure({ value, caption, onOpen }: FigureProps) {
  return (
    <button
      type="button"
      className={styles.figure}
      data-waits={value ? true : undefined}
      onClick={onOpen}
    >
      <strong>{value?.toLocaleString() ?? '—'}</strong>
      <span>{caption}</span>
    </button>
  )
}
