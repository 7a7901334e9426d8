import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { useDashboardDate } from './DashboardDate.tsx'
import styles from './UnreadDate.module.css'

/** Stands in the place of a page that shows a day, until it is known which day it is. */
export function UnreadDate({ children }: { children: string }) {
  const { failure, readAgain } = useDashboardDate()
  if (!failure) return <LoadingPanel>{children}</LoadingPanel>
  return (
    <Notice tone="danger" className={styles.failure} onRetry={readAgain}>
      {failure}
    </Notice>
  )
}
