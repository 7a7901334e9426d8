/*
 * Draws a choice as a toggle button that keeps no state: isChosen alone sets aria-pressed, and a
 * click only tells the parent through onChoose.
 */
import type { ReactNode } from 'react'
import styles from './ChoiceCard.module.css'

interface Props {
  title: string
  description: string
  isChosen: boolean
  onChoose: () => void
  children?: ReactNode
}

/** One of a few choices that need a sentence each. */
export function ChoiceCard({ title, description, isChosen, onChoose, children }: Props) {
  return (
    <button type="button" className={styles.card} aria-pressed={isChosen} onClick={onChoose}>
      {children}
      <strong>{title}</strong>
      <small>{description}</small>
    </button>
  )
}
