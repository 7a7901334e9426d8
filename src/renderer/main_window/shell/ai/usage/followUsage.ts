import { isEndOfRun } from '../../../../../shared/conversations/isEndOfRun.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'

const interval = 300_000
/** Several runs often end together. */
const settling = 750

/**
 * Loads the usage while the user has the window in front: at once, from time to time, and after runs.
 * What has ended meanwhile counts when the user comes back. Returns how to stop.
 * @param load With `true`, the provider is asked anew.
 */
export function followUsage(load: (refresh: boolean) => Promise<void>) {
  let isInFront = false
  let isLoading = false
  let hasRunEnded = false
  let timer: ReturnType<typeof setTimeout> | undefined

  async function proceed() {
    clearTimeout(timer)
    if (!isInFront || isLoading) return
    const refresh = hasRunEnded
    hasRunEnded = false
    isLoading = true
    await load(refresh)
    isLoading = false
    if (hasRunEnded) void proceed()
  }

  const ends = [
    BridgeClient.onWindowForegroundChanged((foreground) => {
      isInFront = foreground
      void proceed()
    }),
    BridgeClient.onRunEvent(({ event }) => {
      if (!isEndOfRun(event)) return
      hasRunEnded = true
      clearTimeout(timer)
      timer = setTimeout(proceed, settling)
    }),
  ]
  const ticking = setInterval(proceed, interval)
  return () => {
    isInFront = false
    clearTimeout(timer)
    clearInterval(ticking)
    for (const end of ends) end()
  }
}
