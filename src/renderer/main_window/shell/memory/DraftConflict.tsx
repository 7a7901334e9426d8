import { useMemo, useState } from 'react'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { compareLines } from './compareLines.ts'
import styles from './DraftConflict.module.css'

interface Props {
  /** The text that the file has now. */
  current: string
  draft: string
  onKeepMine: () => void
  onTakeNew: () => void
}

/** The file changed while the user was writing: nothing is saved until they have chosen. */
export function DraftConflict({ current, draft, onKeepMine, onTakeNew }: Props) {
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
      {isComparing && <Comparison current={current} draft={draft} />}
    </Notice>
  )
}

const names = { both: '', before: 'New text', after: 'Your draft' }

function Comparison({ current, draft }: Pick<Props, 'current' | 'draft'>) {
  const lines = useMemo(() => compareLines(current, draft), [current, draft])
  return (
    <div className={styles.comparison}>
      <p className={styles.legend}>
        <span data-side="before">Only in the new text</span>
        <span data-side="after">Only in your draft</span>
      </p>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it must scroll by keyboard too. */}
      <ol tabIndex={0} aria-label="Differences">
        {lines.map(({ side, text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no name, and the list is drawn whole.
          <li key={index} data-side={side}>
            {names[side] && <span className="visuallyHidden">{names[side]}: </span>}
            {text || ' '}
          </li>
        ))}
      </ol>
    </div>
  )
}
