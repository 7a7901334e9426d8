/*
 * Draws a whole-window screen for a start that is still going on or has failed. Without a failure
 * it stays blank until a timer set on mount has run out, then shows a progress line. A failure is
 * drawn at once, with a button that calls `onRetry`.
 */
import { useEffect, useState } from 'react'
import { BrandMark } from '../elements/BrandMark.tsx'
import { Button } from '../elements/Button.tsx'
import { Chart } from '../elements/Chart.tsx'
import { Notice } from '../elements/Notice.tsx'
import { ProgressLine } from '../elements/ProgressLine.tsx'
import styles from './BootScreen.module.css'

interface Props {
  /** Why the window can't start. */
  failure?: string | null
  onRetry?: () => void
}

/** Most starts are over before there is anything to read. */
const patience = 250

/** Stands until the window knows what to show. */
export function BootScreen({ failure, onRetry }: Props) {
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), patience)
    return () => clearTimeout(timer)
  }, [])
  // A start that is over after 100 ms unmounts this while it still renders null, so nothing
  // flashes up. An empty failure text counts as no failure.
  if (!isLate && !failure) return null

  return (
    <main className={styles.screen}>
      <Chart />
      <div className={styles.title}>
        <BrandMark size={56} />
        <p className="eyebrow">Haldrin</p>
        <h1>Tavrin</h1>
        {failure ? (
          <>
            <Notice tone="danger" title="Tavrin could not open your memory.">
              {failure}
            </Notice>
            <Button kind="primary" onClick={onRetry}>
              Try again
            </Button>
          </>
        ) : (
          <>
            <p className={styles.line}>Opening your working memory…</p>
            <ProgressLine label="Opening your working memory…" />
          </>
        )}
      </div>
    </main>
  )
}
