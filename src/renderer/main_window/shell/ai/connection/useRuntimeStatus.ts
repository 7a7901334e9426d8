import { useEffect, useState } from 'react'
import { rendererDiagnostics } from '../../client/rendererDiagnostics.ts'
import { inspectRuntime, isHealthy, useRuntimeStatusStore } from './RuntimeStatusStore.ts'

const pause = 30_000

/**
 * How the runtime of a provider is, for a screen that needs it. Read when the user comes to the
 * screen, and again and again only while something is wrong.
 * @param providerId Without one, the selected provider.
 */
export function useRuntimeStatus(providerId?: string, enabled = true) {
  const [selected, setSelected] = useState<string>()

  useEffect(() => {
    if (!enabled) return
    let isShown = true
    let isLoading = false
    let watched = providerId
    const load = async () => {
      if (isLoading) return
      isLoading = true
      try {
        const status = await inspectRuntime(providerId)
        watched = status.providerId
        if (isShown) setSelected(watched)
      } catch (error) {
        rendererDiagnostics.capture('renderer.recovery', error)
      }
      isLoading = false
    }
    const loadWhenVisible = () => {
      if (!document.hidden) void load()
    }
    const loadWhenUnhealthy = () => {
      const status = watched && useRuntimeStatusStore.getState()[watched]
      if (!status || !isHealthy(status)) loadWhenVisible()
    }
    void load()
    const timer = setInterval(loadWhenUnhealthy, pause)
    window.addEventListener('focus', loadWhenVisible)
    document.addEventListener('visibilitychange', loadWhenVisible)
    return () => {
      isShown = false
      clearInterval(timer)
      window.removeEventListener('focus', loadWhenVisible)
      document.removeEventListener('visibilitychange', loadWhenVisible)
    }
  }, [providerId, enabled])

  const shown = providerId ?? selected
  return useRuntimeStatusStore((statuses) => (shown && statuses[shown]) || null)
}
