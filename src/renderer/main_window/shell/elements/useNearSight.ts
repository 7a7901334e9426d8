import { useCallback, useState } from 'react'

/** Whether an element has ever been near what is in sight. */
export function useNearSight() {
  const [isNear, setNear] = useState(false)
  const place = useCallback((element: Element | null) => {
    if (!element) return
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
