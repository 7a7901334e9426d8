import styles from './Chart.module.css'
import { joinClasses } from './joinClasses.ts'

/** The ground of the screens before the shell: depth lines, and a course that is being set. */
export function Chart({ className }: { className?: string }) {
  return (
    <div className={joinClasses(styles.chart, className)} aria-hidden>
      <div className={styles.depths} />
      <svg
        aria-hidden
        className={styles.course}
        viewBox="0 0 1000 1000"
        preserveAspectRatio="xMidYMid slice"
      >
        <path d="M-20 1010L212 842 388 596 604 488 790 226 1020 96" />
        {waypoints.map(([x, y]) => (
          <circle key={x} cx={x} cy={y} r="6" />
        ))}
        <circle className={styles.position} cx="388" cy="596" r="15" />
      </svg>
    </div>
  )
}

const waypoints = [
  [212, 842],
  [388, 596],
  [604, 488],
  [790, 226],
]
