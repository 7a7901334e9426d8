import { useCallback, useState } from 'react'

/** Whether an element has ever been near what is in sight, or ends its list. */
export function useNearSight() {
  const [isNear, setNear] = useState(false)
  const place = useCallback((element: Element | null) => {
    if (!element) return
    // The focus may come to it from below the list.
    if (!element.nextElementSibling) return setNear(true)
    const sight = new IntersectionObserver(
      (entries) => {
        if (!entries.some((entry) => entry.isIntersecting)) return
        sight.disconnect()
        setNear(true)
      },
      { scrollMargin: '100%' },
    )
    sight.observe(element)
    return () => sight.disconnect()
  }, [])
  return [place, isNear] as const
}
