import type { ReactNode } from 'react'
import { Disclosure } from './Disclosure.tsx'
import styles from './SettingsSection.module.css'

interface Props {
  title: string
  /** The small line beside the title: the present value, where there is one. */
  summary?: ReactNode
  /** Links open the section by this name. */
  anchor?: string
  /** A function only draws while the section is open. */
  children: ReactNode | (() => ReactNode)
}

/** One collapsible group of settings. */
export function SettingsSection({ title, summary, anchor, children }: Props) {
  const body = (content: ReactNode) => <div className={styles.body}>{content}</div>
  return (
    <Disclosure
      id={anchor && `settings-${anchor}`}
      className={styles.section}
      title={title}
      note={summary}
    >
      {typeof children === 'function' ? () => body(children()) : body(children)}
    </Disclosure>
  )
}
