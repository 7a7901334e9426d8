import {
  type FocusEvent,
  type PointerEvent as PointerNews,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react'

/** Whoever has left the mouse on the list isn't about to press. */
const rest = 60_000

/**
 * Tells whether the pointer or the keyboard's focus is in a list, or in several that stand together:
 * their rows then keep their places, so that each press hits what it was meant for.
 * @param subject What they show, such as a date; another one begins anew.
 */
export function useListHold(subject = '') {
  /** What was shown when the user came. */
  const [held, setHeld] = useState<string | null>(null)
  const hasPointer = useRef(false)
  /** Where it was last. */
  const pointer = useRef({ x: 0, y: 0 })
  const hasFocus = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const leave = useCallback(() => {
    if (!hasPointer.current && !hasFocus.current) setHeld(null)
  }, [])
  const leavePointer = useCallback(() => {
    clearTimeout(timer.current)
    hasPointer.current = false
    leave()
  }, [leave])
  const followPointer = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return undefined
      const notice = ({ clientX, clientY }: PointerEvent) => {
        const { top, bottom } = element.getBoundingClientRect()
        const isOutside = clientY < top || clientY > bottom
        const { x, y } = pointer.current
        // Something above the list has come or gone: the user hasn't moved, and may be about to press.
        if (isOutside && clientX === x && clientY === y) {
          document.addEventListener('pointermove', leavePointer, { once: true, capture: true })
        } else leavePointer()
      }
      // React misses it when what was under the pointer has just been taken away.
      element.addEventListener('pointerleave', notice)
      return () => {
        element.removeEventListener('pointerleave', notice)
        document.removeEventListener('pointermove', leavePointer, { capture: true })
      }
    },
    [leavePointer],
  )
  const noticePointer = ({ clientX, clientY }: PointerNews) => {
    pointer.current = { x: clientX, y: clientY }
    clearTimeout(timer.current)
    timer.current = setTimeout(leavePointer, rest)
    hasPointer.current = true
    setHeld(subject)
  }
  return {
    isHeld: held === subject,
    /** For the element around the lists. */
    area: {
      ref: followPointer,
      onPointerMove: noticePointer,
      onPointerDown: noticePointer,
      onFocus({ target }: FocusEvent) {
        // A press gives the focus, too, but then the pointer tells when the user has gone.
        hasFocus.current = target.matches(':focus-visible')
        if (hasFocus.current) setHeld(subject)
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
