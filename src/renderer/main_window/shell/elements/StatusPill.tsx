/*
 * Draws its children in a span whose look follows from `tone`, with the caller's `className` added
 * after the pill's own classes.
 */
import type { ReactNode } from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './StatusPill.module.css'

interface Props {
  tone?: 'neutral' | 'good' | 'warning' | 'danger' | 'accent'
  className?: string
  children: ReactNode
}

export function StatusPill({ tone = 'neutral', className, children }: Props) {
  return <span className={joinClasses(styles.pill, styles[tone], className)}>{children}</span>
}
