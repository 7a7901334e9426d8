/*
 * Draws a panel's title, with an optional small line above it and an optional button beside it.
 */
import { ArrowRight } from 'lucide-react'
import { Button } from './Button.tsx'
import styles from './PanelHeading.module.css'

interface Props {
  eyebrow?: string
  title: string
  /**
   * The button's text, which alone decides whether the button is drawn; `onAction` belongs with
   * it.
   */
  action?: string
  onAction?: () => void
}

/** The header of a content panel. */
export function PanelHeading({ eyebrow, title, action, onAction }: Props) {
  return (
    <header className={styles.heading}>
      <div>
        {eyebrow && <p className="eyebrow">{eyebrow}</p>}
        <h2>{title}</h2>
      </div>
      {action && (
        <Button kind="quiet" onClick={onAction}>
          {action}
          <ArrowRight size={16} aria-hidden />
        </Button>
      )}
    </header>
  )
}
