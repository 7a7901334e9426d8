import { type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * Whoever works from the keyboard goes on where they opened a panel when it closes. It may show one
 * subject after the other, each opened from somewhere else.
 */
export function useFocusReturn(panel: RefObject<HTMLElement | null>, subject?: string) {
  const opener = useRef<Element | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each subject has an opener of its own.
  useLayoutEffect(() => {
    const focused = document.activeElement
    // A link in the last subject is gone with it.
    if (focused !== document.body && !panel.current!.contains(focused)) opener.current = focused
  }, [panel, subject])

  useLayoutEffect(() => {
    const element = panel.current!
    return () => {
      if (!element.contains(document.activeElement)) return
      // What it covered may be hidden until it is gone, and another panel may have the focus by then.
      requestAnimationFrame(() => {
        const isFree = document.activeElement === document.body
        if (isFree && opener.current instanceof HTMLElement) opener.current.focus()
      })
    }
  }, [panel])
}
