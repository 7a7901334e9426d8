import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './VirtualList.module.css'

interface Props<T> {
  items: readonly T[]
  /** In pixels; every row has it. */
  rowHeight: number
  getKey: (item: T) => string
  label: string
  /** Each row holds one button or link. */
  renderRow: (item: T, index: number) => ReactNode
  className?: string
}

const spareRows = 8

/** A long list that only draws the rows in sight, within whichever parent scrolls. */
export function VirtualList<T>({
  items,
  rowHeight,
  getKey,
  label,
  renderRow,
  className,
}: Props<T>) {
  const list = useRef<HTMLUListElement>(null)
  const { first, last } = useRowsInSight(list, rowHeight, items.length)
  const takeFocus = useOneTabStop(list, first, last)

  const move = (event: KeyboardEvent) => {
    // The key has opened a row's menu.
    if (event.defaultPrevented) return
    const current = rowIndex(event.target as Element)
    const next = rowAfterKey(event.key, current, items.length, last - first - 2 * spareRows)
    if (next === undefined) return
    event.preventDefault()
    focusRow(list.current!, next, rowHeight)
  }

  return (
    <ul
      ref={list}
      aria-label={label}
      className={joinClasses(styles.list, className)}
      style={{ height: items.length * rowHeight }}
      onKeyDown={move}
      onFocus={takeFocus}
    >
      {items.slice(first, last).map((item, offset) => (
        <li
          key={getKey(item)}
          data-index={first + offset}
          aria-posinset={first + offset + 1}
          aria-setsize={items.length}
          style={{ height: rowHeight, translate: `0 ${(first + offset) * rowHeight}px` }}
        >
          {renderRow(item, first + offset)}
        </li>
      ))}
    </ul>
  )
}

/**
 * The Tab key reaches the list's last used row, and from there what follows the list: it would take
 * thousands of presses to go through all rows.
 */
function useOneTabStop(list: RefObject<HTMLElement | null>, first: number, last: number) {
  const [used, setUsed] = useState(0)
  const isDrawn = first <= used && used < last
  const stop = isDrawn ? used : first === 0 ? 0 : Math.min(first + spareRows, last - 1)
  useLayoutEffect(() => {
    for (const control of list.current!.querySelectorAll<HTMLElement>('li > :is(button, a)'))
      control.tabIndex = rowIndex(control) === stop ? 0 : -1
  })
  return (event: FocusEvent) => {
    // What opens at a row lies elsewhere.
    if (list.current!.contains(event.target)) setUsed(rowIndex(event.target))
  }
}

function rowIndex(control: Element) {
  return Number(control.closest('li')?.dataset.index)
}

/** The row that a key leads to, or nothing when the key means something else. */
function rowAfterKey(key: string, current: number, count: number, page: number) {
  const steps: Record<string, number> = {
    ArrowDown: current + 1,
    ArrowUp: current - 1,
    PageDown: current + page,
    PageUp: current - page,
    Home: 0,
    End: count - 1,
  }
  const next = steps[key]
  if (next === undefined || Number.isNaN(current)) return undefined
  return Math.max(0, Math.min(count - 1, next))
}

function focusRow(list: HTMLElement, index: number, rowHeight: number) {
  const scroller = scrollingParent(list)
  const rowTop =
    list.getBoundingClientRect().top - scroller.getBoundingClientRect().top + index * rowHeight
  const below = rowTop + rowHeight - scroller.clientHeight
  if (rowTop < 0) scroller.scrollTop += rowTop
  else if (below > 0) scroller.scrollTop += below
  // The row may only be drawn once the scrolling has been seen.
  const focus = (tries: number) => {
    const row = list.querySelector<HTMLElement>(`[data-index="${index}"] :is(button, a)`)
    if (row) row.focus({ preventScroll: true })
    else if (tries > 0) requestAnimationFrame(() => focus(tries - 1))
  }
  focus(5)
}

function useRowsInSight(list: { current: HTMLElement | null }, rowHeight: number, count: number) {
  const [rows, setRows] = useState({ first: 0, last: 40 })
  // A shorter list may move what is in sight without any scrolling.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useLayoutEffect(() => {
    const scroller = scrollingParent(list.current!)
    const look = () => {
      const above = scroller.getBoundingClientRect().top - list.current!.getBoundingClientRect().top
      const first = Math.max(0, Math.floor(above / rowHeight) - spareRows)
      const last = Math.ceil((above + scroller.clientHeight) / rowHeight) + spareRows
      setRows((now) => (now.first === first && now.last === last ? now : { first, last }))
    }
    look()
    const resized = new ResizeObserver(look)
    resized.observe(scroller)
    scroller.addEventListener('scroll', look, { passive: true })
    return () => {
      resized.disconnect()
      scroller.removeEventListener('scroll', look)
    }
  }, [list, rowHeight, count])
  return { first: Math.min(rows.first, count), last: Math.min(rows.last, count) }
}

function scrollingParent(element: HTMLElement): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return document.documentElement
}
