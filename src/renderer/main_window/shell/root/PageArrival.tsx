import { type RefObject, useLayoutEffect } from 'react'
import { useLocation } from 'react-router'

/**
 * Begins each page at its top, and takes the keyboard there when what had the focus is gone. Stands
 * before the pages, so that one that remembers its place has the last word.
 */
export function PageArrival({ stage }: { stage: RefObject<HTMLElement | null> }) {
  const { pathname } = useLocation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each path is an arrival.
  useLayoutEffect(() => {
    // On the first page there is no stage yet, and nothing to leave.
    if (!stage.current) return
    stage.current.scrollTop = 0
    if (document.activeElement === document.body) stage.current.focus()
  }, [stage, pathname])
  return null
}
