import { ChevronRight } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import styles from './Disclosure.module.css'
import { joinClasses } from './joinClasses.ts'

interface Props extends Omit<ComponentProps<'details'>, 'children' | 'onToggle' | 'title'> {
  title: ReactNode
  /** The small text at the end of the line. */
  note?: ReactNode
  onOpenChange?: (open: boolean) => void
  /** A function only draws while it is open: for what is long, or is read then. */
  children: ReactNode | (() => ReactNode)
}

/** A line that opens what belongs to it. */
export function Disclosure({
  title,
  note,
  open = false,
  onOpenChange,
  className,
  children,
  ...details
}: Props) {
  const [isOpen, setOpen] = useState(open)
  return (
    <details
      {...details}
      className={joinClasses(styles.disclosure, className)}
      // React leaves the element alone while this value stays, so the user opens and closes it.
      open={open}
      onToggle={({ currentTarget }) => {
        setOpen(currentTarget.open)
        onOpenChange?.(currentTarget.open)
      }}
    >
      <summary>
        <ChevronRight className={styles.chevron} size={16} aria-hidden />
        <span className={styles.title}>{title}</span>
        {note && <span className={styles.note}>{note}</span>}
      </summary>
      {typeof children === 'function' ? isOpen && children() : children}
    </details>
  )
}
