import { Check } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import styles from './ActionRow.module.css'
import { joinClasses } from './joinClasses.ts'
import { useNearSight } from './useNearSight.ts'

interface Props extends Omit<ComponentProps<'li'>, 'title'> {
  /** Settles it with one press: a `RowMark`. */
  mark?: ReactNode
  title: ReactNode
  /** Stands beside the title, at the right. */
  facts?: ReactNode
  /** The second line, and what is opened below it. */
  details?: ReactNode
  /** Opens it; the whole text can be pressed. */
  onOpen?: () => void
  /** Small buttons, which come with the pointer or the focus and lie over the text. */
  actions?: ReactNode
  /** It is open beside the list; undefined where nothing is. */
  isChosen?: boolean
  /** It is done with, and only keeps its place until the user has left the list. */
  isSettled?: boolean
}

/** One thing to be settled, in a list that keeps its places: a task, a suggestion, a mail. */
export function ActionRow({
  mark,
  title,
  facts,
  details,
  onOpen,
  actions,
  isChosen,
  isSettled = false,
  className,
  ...row
}: Props) {
  const text = <span dir="auto">{title}</span>
  // They are most of a row, and a day may have a hundred.
  const [place, isNear] = useNearSight()
  return (
    <li
      {...row}
      ref={place}
      className={joinClasses(styles.row, className)}
      data-settled={isSettled || undefined}
    >
      {mark}
      <div className={styles.text}>
        <div className={styles.line}>
          {onOpen ? (
            <button type="button" className={styles.title} aria-pressed={isChosen} onClick={onOpen}>
              {text}
            </button>
          ) : (
            <span className={styles.title}>{text}</span>
          )}
          {facts && <small className={styles.facts}>{facts}</small>}
        </div>
        {details && <div className={styles.details}>{details}</div>}
      </div>
      {actions && isNear && <div className={styles.actions}>{actions}</div>}
    </li>
  )
}

interface MarkProps {
  /** What a press does, with the name of the thing. */
  label: string
  isMarked: boolean
  /** Stands in the circle before it is pressed, where that isn't a tick. */
  icon?: ReactNode
  disabled?: boolean
  onPress: () => void
}

/** The circle at the left of a row. */
export function RowMark({ label, isMarked, icon, disabled = false, onPress }: MarkProps) {
  return (
    <button
      type="button"
      className={styles.mark}
      aria-label={label}
      aria-disabled={disabled || undefined}
      data-marked={isMarked || undefined}
      onClick={({ detail }) => {
        // The second press of a double click would take the first one back.
        if (!disabled && detail < 2) onPress()
      }}
    >
      <span>{isMarked ? <Check size={13} strokeWidth={2.5} aria-hidden /> : icon}</span>
    </button>
  )
}
