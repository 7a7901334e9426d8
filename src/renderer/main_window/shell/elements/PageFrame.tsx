/*
 * Lays out a page as a title line with optional actions, and the content below it. `PageFrame`
 * draws its head with `PageTitle`, which can also stand alone.
 */
import type { ReactNode } from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './PageFrame.module.css'

interface TitleProps {
  title: string
  actions?: ReactNode
  className?: string
}

interface FrameProps extends TitleProps {
  children: ReactNode
}

/** The layout that the window's pages share. */
export function PageFrame({ title, actions, className, children }: FrameProps) {
  // `className` stays on the frame and isn't passed on to the title.
  return (
    <div className={joinClasses(styles.frame, className)}>
      <PageTitle title={title} actions={actions} />
      {children}
    </div>
  )
}

export function PageTitle({ title, actions, className }: TitleProps) {
  return (
    <header className={joinClasses(styles.title, className)}>
      <h1>{title}</h1>
      {actions && <div className={styles.actions}>{actions}</div>}
    </header>
  )
}
