import styles from './SetupRail.module.css'

const steps = ['Welcome', 'Connect your work']

/** Where the user is on the way through the set-up; `index` counts from 0. */
export function SetupRail({ index }: { index: number }) {
  return (
    <ol className={styles.rail} aria-label="Setup progress">
      {steps.map((step, position) => (
        <li
          key={step}
          data-active={position <= index}
          aria-current={position === index ? 'step' : undefined}
        >
          <span className={styles.number}>{position + 1}</span>
          {step}
        </li>
      ))}
    </ol>
  )
}
