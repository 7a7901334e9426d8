/*
 * Lets the user choose between their draft and the newer text of the file, with a comparison on
 * demand. It changes no text itself: both decisions go to the caller's callbacks, which
 * DraftNotices fills with keepMine and discard. The one thing it remembers is whether the
 * comparison is open.
 */
import { useState } from 'react'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import styles from './DraftConflict.module.css'
import { TextComparison } from './TextComparison.tsx'

interface Props {
  /** The text that the file has now. */
  current: string
  /**
   * Forms the "after" side of the comparison, against the file's text as "before".
   */
  draft: string
  onKeepMine: () => void
  onTakeNew: () => void
}

/** The file changed while the user was writing: nothing is saved until they have chosen. */
export function DraftConflict({ current, draft, onKeepMine, onTakeNew }: Props) {
  // Starts closed, so TextComparison is not mounted until Compare is pressed, and closing unmounts
  // it again.
  const [isComparing, setComparing] = useState(false)
  return (
    <Notice tone="warning" title="This memory was changed outside while you were writing">
      <p>Your draft is safe. Keep it in place of the new text, or take the new text.</p>
      <div className={styles.actions}>
        <Button small kind="primary" onClick={onKeepMine}>
          Keep mine
        </Button>
        <Button small onClick={onTakeNew}>
          Take the new one
        </Button>
        <Button
          small
          kind="quiet"
          aria-expanded={isComparing}
          onClick={() => setComparing(!isComparing)}
        >
          Compare
        </Button>
      </div>
      {isComparing && (
        <TextComparison
          before={{ name: 'Only in the new text', text: current }}
          after={{ name: 'Only in your draft', text: draft }}
        />
      )}
    </Notice>
  )
}
