import type { ComponentProps, ReactNode } from 'react'
import { Button } from './Button.tsx'
import styles from './HeadButton.module.css'
import { joinClasses } from './joinClasses.ts'

interface Props extends Omit<ComponentProps<typeof Button>, 'children'> {
  icon: ReactNode
  label: string
}

/** A control in the head of a `FullPage`, of which a narrow page shows the icon alone. */
export function HeadButton({ label, className, ...button }: Props) {
  return (
    <Button
      kind="quiet"
      title={label}
      {...button}
      className={joinClasses(styles.button, className)}
    >
      <span className={styles.label}>{label}</span>
    </Button>
  )
}
