import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import styles from './SettingsSection.module.css'

interface Props {
  title: string
  /** The small line beside the title: the present value, where there is one. */
  summary?: ReactNode
  icon?: ReactNode
  /** Links open the section by this name. */
  anchor?: string
  defaultOpen?: boolean
  open?: boolean
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

/** One collapsible group of settings. */
export function SettingsSection({
  title,
  summary,
  icon,
  anchor,
  defaultOpen = false,
  open,
  onOpenChange,
  children,
}: Props) {
  return (
    <details
      id={anchor && `settings-${anchor}`}
      className={styles.section}
      // React leaves the element alone while this value stays, so the user opens and closes it.
      open={open ?? defaultOpen}
      onToggle={(event) => onOpenChange?.(event.currentTarget.open)}
    >
      <summary className={styles.summary}>
        {icon && <span className={styles.icon}>{icon}</span>}
        <strong>{title}</strong>
        <span className={styles.value}>{summary}</span>
        <ChevronRight className={styles.chevron} size={16} aria-hidden />
      </summary>
      <div className={styles.body}>{children}</div>
    </details>
  )
}
