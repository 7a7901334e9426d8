import { type KeyboardEvent, type ReactNode, useRef } from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './Tabs.module.css'

interface Tab<Id extends string> {
  id: Id
  label: ReactNode
  /** How much waits behind it; 0 is not shown. */
  count?: number
}

interface Props<Id extends string> {
  /** Joins the tabs with their `TabPanel`. */
  name: string
  label: string
  tabs: readonly Tab<Id>[]
  chosen: Id
  onChoose: (id: Id) => void
  /** They stand below each other. */
  isVertical?: boolean
  className?: string
}

/** Leads to the parts of a page, of which one is in sight. */
export function Tabs<Id extends string>({
  name,
  label,
  tabs,
  chosen,
  onChoose,
  isVertical = false,
  className,
}: Props<Id>) {
  const list = useRef<HTMLDivElement>(null)
  const press = (event: KeyboardEvent) => {
    const present = tabs.findIndex(({ id }) => id === chosen)
    const next = tabAfterKey(event.key, present, tabs.length)
    if (next === undefined) return
    event.preventDefault()
    onChoose(tabs[next]!.id)
    list.current!.querySelectorAll('button')[next]!.focus()
  }
  return (
    <div
      ref={list}
      role="tablist"
      aria-label={label}
      aria-orientation={isVertical ? 'vertical' : undefined}
      className={joinClasses(styles.tabs, className)}
      onKeyDown={press}
    >
      {tabs.map(({ id, label: text, count = 0 }) => (
        <button
          key={id}
          type="button"
          role="tab"
          id={`${name}-${id}`}
          aria-controls={`${name}-panel`}
          aria-selected={id === chosen}
          // The Tab key goes on to the panel; the arrows lead to the other tabs.
          tabIndex={id === chosen ? 0 : -1}
          onClick={() => onChoose(id)}
        >
          {text}
          {count > 0 && <span className={styles.count}>{count.toLocaleString()}</span>}
        </button>
      ))}
    </div>
  )
}

interface PanelProps {
  /** That of its `Tabs`. */
  name: string
  chosen: string
  className?: string
  children: ReactNode
}

/** What the chosen tab shows. */
export function TabPanel({ name, chosen, className, children }: PanelProps) {
  return (
    <div
      role="tabpanel"
      id={`${name}-panel`}
      aria-labelledby={`${name}-${chosen}`}
      className={className}
    >
      {children}
    </div>
  )
}

/** The place that a key leads to, round and round. */
function tabAfterKey(key: string, present: number, count: number) {
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  if (key === 'ArrowRight' || key === 'ArrowDown') return (present + 1) % count
  if (key === 'ArrowLeft' || key === 'ArrowUp') return (present + count - 1) % count
  return undefined
}
