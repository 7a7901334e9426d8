import { type ReactNode, useState } from 'react'
import styles from './FullPage.module.css'
import { joinClasses } from './joinClasses.ts'
import { PageAreaContext } from './PageAreaContext.ts'

interface Props {
  /** A heading, or the count of what the page lists. */
  title: ReactNode
  /** Leads to the parts of the page, from the middle of its head. */
  views?: ReactNode
  /** A filter first, and at most one filled button, which comes last. */
  controls?: ReactNode
  /** Stays in sight below the content. */
  footer?: ReactNode
  className?: string
  children: ReactNode
}

/** The frame of a page that fills the window: its head stays, and the content scrolls below it. */
export function FullPage({ title, views, controls, footer, className, children }: Props) {
  const [area, setArea] = useState<HTMLElement | null>(null)
  return (
    <div className={joinClasses(styles.page, className)} data-fills-stage>
      <header className={styles.head}>
        <div className={styles.line}>
          <div className={styles.title}>{typeof title === 'string' ? <h1>{title}</h1> : title}</div>
          {views && <div className={styles.views}>{views}</div>}
          <div className={styles.controls}>{controls}</div>
        </div>
      </header>
      <div ref={setArea} className={styles.scroller}>
        <PageAreaContext value={area}>{children}</PageAreaContext>
      </div>
      {footer}
    </div>
  )
}
