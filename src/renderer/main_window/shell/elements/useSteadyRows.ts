import { type FocusEvent, useCallback, useEffect, useRef, useState } from 'react'
import { keepPlaces, type RowGroup } from './keepPlaces.ts'

/** Whoever has left the mouse on the list isn't about to press. */
const rest = 60_000

interface Options<Item> {
  /** Where rows that have left the list are found as they are now. */
  others?: readonly Item[]
  /** What the list shows, such as a date; another one begins with its own places. */
  subject?: string
}

interface Held<Item> {
  subject: string
  groups: readonly RowGroup<Item>[]
}

/**
 * A list whose rows keep their places while the pointer or the keyboard's focus is in it, so that each
 * press hits what it was meant for. Whoever draws it marks what is settled meanwhile.
 * @returns The rows to draw, and what the element around them needs.
 */
export function useSteadyRows<Item>(
  groups: readonly RowGroup<Item>[],
  idOf: (item: Item) => string,
  { others = [], subject = '' }: Options<Item> = {},
) {
  const [held, setHeld] = useState<Held<Item> | null>(null)
  const isHeld = held?.subject === subject
  const shown = isHeld ? keepPlaces(held.groups, groups, others, idOf) : groups

  const hasPointer = useRef(false)
  const hasFocus = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const hold = () => {
    if (!isHeld) setHeld({ subject, groups })
  }
  const leave = () => {
    if (!hasPointer.current && !hasFocus.current) setHeld(null)
  }
  const leavePointer = () => {
    clearTimeout(timer.current)
    hasPointer.current = false
    leave()
  }
  useEffect(() => () => clearTimeout(timer.current), [])

  const noticePointer = () => {
    hasPointer.current = true
    clearTimeout(timer.current)
    timer.current = setTimeout(leavePointer, rest)
    hold()
  }

  return {
    groups: shown,
    area: {
      onPointerMove: noticePointer,
      onPointerDown: noticePointer,
      onPointerLeave: leavePointer,
      onFocus({ target }: FocusEvent) {
        // A press gives the focus, too, but then the pointer tells when the user has gone.
        hasFocus.current = target.matches(':focus-visible')
        if (hasFocus.current) hold()
      },
      onBlur({ currentTarget, relatedTarget }: FocusEvent) {
        // Another window may have it for a while.
        if (currentTarget.contains(relatedTarget) || !document.hasFocus()) return
        hasFocus.current = false
        leave()
      },
    },
    /** Gives all their new places: the user has added something and wants to see it. */
    letGo: useCallback(() => setHeld(null), []),
  }
}
