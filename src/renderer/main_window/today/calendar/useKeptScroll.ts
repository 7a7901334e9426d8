import { useLayoutEffect, useRef } from 'react'
import { useTodaySession } from '../session/TodaySession.tsx'

/**
 * For a pane that scrolls by itself: it is where the user left it.
 * @param start Its first position.
 */
export function useKeptScroll(scrollKey: string, start = 0) {
  const { hasScroll, readScroll, saveScroll } = useTodaySession()
  const pane = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the session holds besides isn't asked.
  useLayoutEffect(() => {
    const area = pane.current!
    let wasShown = false
    // On a page of another width it is hidden, and has no position.
    const restore = () => {
      const isShown = area.clientHeight > 0
      if (isShown && !wasShown)
        area.scrollTop = hasScroll(scrollKey) ? readScroll(scrollKey) : start
      wasShown = isShown
    }
    const save = () => {
      if (area.clientHeight > 0) saveScroll(scrollKey, area.scrollTop)
    }
    restore()
    const sizes = new ResizeObserver(restore)
    sizes.observe(area)
    area.addEventListener('scroll', save, { passive: true })
    return () => {
      sizes.disconnect()
      area.removeEventListener('scroll', save)
    }
  }, [scrollKey, start])
  return pane
}
