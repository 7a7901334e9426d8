import type { ReactNode } from 'react'
import { BrandMark } from '../elements/BrandMark.tsx'
import { Chart } from '../elements/Chart.tsx'
import styles from './SetupFrame.module.css'
import { SetupRail } from './SetupRail.tsx'

interface Props {
  /** Counts from 0. */
  step: number
  /** Stays in sight below the content. */
  footer?: ReactNode
  children: ReactNode
}

/** What the screens of the set-up share: the brand with the steps at its side, and their measure. */
export function SetupFrame({ step, footer, children }: Props) {
  return (
    <div className={styles.screen} data-fills-stage>
      <header className={styles.brand}>
        <Chart className={styles.chart} />
        <div className={styles.name}>
          <BrandMark size={44} />
          <p className={styles.product}>Tavrin</p>
          <p className={styles.line}>Your work, understood.</p>
        </div>
        <SetupRail index={step} />
      </header>
      <div className={styles.side}>
        <div className={styles.page} data-long={footer ? true : undefined}>
          <div className={styles.content}>{children}</div>
        </div>
        {footer && (
          <footer className={styles.footer}>
            <div>{footer}</div>
          </footer>
        )}
      </div>
    </div>
  )
}
