import { useMemo } from 'react'
import { compareLines } from './compareLines.ts'
import styles from './TextComparison.module.css'

interface Side {
  /** Says what a line means that stands only here. */
  name: string
  text: string
}

/** Two texts as one, with what only one of them has marked. */
export function TextComparison({ before, after }: { before: Side; after: Side }) {
  const lines = useMemo(() => compareLines(before.text, after.text), [before.text, after.text])
  const names = { both: '', before: before.name, after: after.name }
  return (
    <div className={styles.comparison}>
      <p className={styles.legend}>
        <span data-side="before">{before.name}</span>
        <span data-side="after">{after.name}</span>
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
