/*
 * Draws the button that refreshes the priorities, a status line and, while a refresh goes on, a
 * progress line. The state comes from `useWorkingPictureRefresh` and most of the wording from
 * `refreshTexts`; what is decided here is which message has precedence.
 */
import { RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { WorkingPicture } from '../../../../shared/records/workingPicture.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { ProgressLine } from '../../shell/elements/ProgressLine.tsx'
import { ReviewInWorkLink } from '../../shell/routines/ReviewInWorkLink.tsx'
import styles from './PrioritiesView.module.css'
import {
  isRefreshActive,
  isRefreshIncomplete,
  type RefreshState,
  refreshLabel,
  refreshProgressText,
} from './refreshTexts.ts'
import { useWorkingPictureRefresh } from './useWorkingPictureRefresh.ts'

interface Props {
  picture: WorkingPicture | null
  /** There are new priorities to read. */
  onFinished: () => void
  /** Further controls. */
  actions?: ReactNode
}

/** Starts a new look at the user's work, and says how it goes. */
export function WorkingPictureRefreshControl({ picture, onFinished, actions }: Props) {
  // A failure empties the status text, so that an old "Up to date." doesn't stand beside the
  // alert.
  const { state, failure, refresh } = useWorkingPictureRefresh(onFinished)
  // True from the click until the run has ended, queueing included. The button is disabled all
  // that time, so no second refresh can be started from it.
  const isActive = isRefreshActive(state)
  const label = refreshLabel(state)
  return (
    <div className={styles.refresh}>
      <div className={styles.buttons}>
        <Button
          aria-label={label.full}
          icon={<RefreshCw size={16} aria-hidden />}
          busy={isActive}
          disabled={isActive}
          onClick={refresh}
        >
          {label.short}
        </Button>
        {actions}
      </div>
      <div className={styles.status}>
        {!isActive && isRefreshIncomplete(state) ? (
          <ReviewInWorkLink label="Priorities review incomplete" />
        ) : (
          <p role="status" aria-atomic>
            {isActive ? refreshProgressText(state) : failure ? '' : endText(state, picture)}
          </p>
        )}
        {failure && <p role="alert">{failure}</p>}
      </div>
      {isActive && <ProgressLine label="Priorities refresh" />}
    </div>
  )
}

/**
 * Asked only when nothing is active, incomplete or failed. Without an occurrence the text is
 * empty.
 */
function endText({ occurrence }: RefreshState, picture: WorkingPicture | null) {
  if (occurrence?.state === 'cancelled') return 'Refresh cancelled. You can try again.'
  if (occurrence?.state !== 'completed') return ''
  // Three priorities that aren't stale give "Up to date."; no priorities, a stale picture or none
  // at all give "Refresh finished."
  return picture?.priorities.length && !picture.stale ? 'Up to date.' : 'Refresh finished.'
}
