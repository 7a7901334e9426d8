import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { joinClasses } from './joinClasses.ts'
import styles from './VirtualList.module.css'

interface Props<T> {
  items: readonly T[]
  /** In pixels; a function that says it for each row must stay the same. */
  rowHeight: number | ((item: T) => number)
  getKey: (item: T) => string
  label: string
  /** Each row holds a button or link first; a heading holds none, and the keys pass it. */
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
  const tops = useMemo(() => rowTops(items, rowHeight), [items, rowHeight])
  const { first, last } = useRowsInSight(list, tops)
  const takeFocus = useOneTabStop(list, first, last)

  const move = (event: KeyboardEvent) => {
    // The key has opened a row's menu.
    if (event.defaultPrevented) return
    const current = rowIndex(event.target as Element)
    const next = rowAfterKey(event.key, current, items.length, last - first - 2 * spareRows)
    if (next === undefined) return
    event.preventDefault()
    // Above the first heading there is nothing.
    focusRow(list.current!, next, 0 < next && next < current ? -1 : 1, tops)
  }

  return (
    <ul
      ref={list}
      aria-label={label}
      className={joinClasses(styles.list, className)}
      style={{ height: tops.at(-1) }}
      onKeyDown={move}
      onFocus={takeFocus}
    >
      {items.slice(first, last).map((item, offset) => (
        <li
          key={getKey(item)}
          data-index={first + offset}
          aria-posinset={first + offset + 1}
          aria-setsize={items.length}
          style={{
            height: tops[first + offset + 1]! - tops[first + offset]!,
            translate: `0 ${tops[first + offset]}px`,
          }}
        >
          {renderRow(item, first + offset)}
        </li>
      ))}
    </ul>
  )
}

/** Where each row begins, and where the last one ends. */
function rowTops<T>(items: readonly T[], rowHeight: Props<T>['rowHeight']) {
  const tops = [0]
  for (const item of items)
    tops.push(tops.at(-1)! + (typeof rowHeight === 'number' ? rowHeight : rowHeight(item)))
  return tops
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
    const controls = [...list.current!.querySelectorAll<HTMLElement>('li > :is(button, a)')]
    // The row may be a heading.
    const nearest = controls.find((control) => rowIndex(control) >= stop) ?? controls.at(-1)
    for (const control of controls)
      control.tabIndex = rowIndex(control) === rowIndex(nearest!) ? 0 : -1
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

/** @param direction Where to look on when the row is a heading. */
function focusRow(list: HTMLElement, index: number, direction: 1 | -1, tops: number[]) {
  const scroller = scrollingParent(list)
  const listTop = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top
  const rowTop = listTop + tops[index]!
  const below = listTop + tops[index + 1]! - scroller.clientHeight
  if (rowTop < 0) scroller.scrollTop += rowTop
  else if (below > 0) scroller.scrollTop += below
  // The row may only be drawn once the scrolling has been seen.
  const focus = (tries: number) => {
    const row = list.querySelector<HTMLElement>(`[data-index="${index}"]`)
    const control = row?.querySelector<HTMLElement>(':is(button, a)')
    if (control) control.focus({ preventScroll: true })
    else if (row && tops[index + direction + 1]) focusRow(list, index + direction, direction, tops)
    else if (tries > 0) requestAnimationFrame(() => focus(tries - 1))
  }
  focus(5)
}

function useRowsInSight(list: RefObject<HTMLElement | null>, tops: number[]) {
  const [rows, setRows] = useState({ first: 0, last: 40 })
  useLayoutEffect(() => {
    const scroller = scrollingParent(list.current!)
    const look = () => {
      const above = scroller.getBoundingClientRect().top - list.current!.getBoundingClientRect().top
      const first = Math.max(0, rowAt(tops, above) - spareRows)
      const last = rowAt(tops, above + scroller.clientHeight) + 1 + spareRows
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
  }, [list, tops])
  const count = tops.length - 1
  return { first: Math.min(rows.first, count), last: Math.min(rows.last, count) }
}

/** The row that reaches over this height. */
function rowAt(tops: number[], height: number) {
  let first = 0
  let last = tops.length - 1
  while (first < last) {
    const middle = (first + last) >> 1
    if (tops[middle + 1]! <= height) first = middle + 1
    else last = middle
  }
  return first
}

function scrollingParent(element: HTMLElement): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent
  }
  return document.documentElement
}
