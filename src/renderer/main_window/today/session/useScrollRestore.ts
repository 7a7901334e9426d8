import { use, useLayoutEffect } from 'react'
import { PageAreaContext } from '../../shell/elements/PageAreaContext.ts'
import { useTodaySession } from './TodaySession.tsx'

/** What the user does in the page area; from then on, only the user moves it. */
const userMoves = ['wheel', 'touchstart', 'pointerdown', 'keydown'] as const

/**
 * Brings a view back to where it was left, also when its content comes late.
 * @param enabled The content has begun to show.
 */
export function useScrollRestore(scrollKey: string, enabled: boolean) {
  const area = use(PageAreaContext)
  const { readScroll, saveScroll } = useTodaySession()

  // biome-ignore lint/correctness/useExhaustiveDependencies: what the session holds besides isn't asked.
  useLayoutEffect(() => {
    if (!area || !enabled) return
    const target = readScroll(scrollKey)
    const end = new AbortController()
    let restoring = true
    const stopRestoring = () => {
      restoring = false
      sizes.disconnect()
    }
    const restore = () => {
      if (!restoring) return
      area.scrollTop = target
      if (Math.abs(area.scrollTop - target) <= 1) stopRestoring()
    }
    const save = () => {
      if (!restoring) saveScroll(scrollKey, area.scrollTop)
    }
    const takeOver = () => {
      if (!restoring) return
      stopRestoring()
      save()
    }
    const sizes = new ResizeObserver(restore)
    for (const child of area.children) sizes.observe(child)
    restore()
    const options = { signal: end.signal, passive: true }
    area.addEventListener('scroll', save, options)
    for (const type of userMoves) area.addEventListener(type, takeOver, options)
    return () => {
      end.abort()
      sizes.disconnect()
    }
  }, [area, enabled, scrollKey])
}
