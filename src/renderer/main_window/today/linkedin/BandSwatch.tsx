import styles from './charts.module.css'
import { pulseBandKey } from './pulseTexts.ts'

/** The colour that a band has in the chart. */
export function BandSwatch({ band }: { band: string }) {
  return (
    <svg className={styles.swatch} viewBox="0 0 12 12" aria-hidden>
      <rect
        className={styles.band}
        data-band={pulseBandKey(band)}
        x={1}
        y={1}
        width={10}
        height={10}
        rx={2}
      />
    </svg>
  )
}
