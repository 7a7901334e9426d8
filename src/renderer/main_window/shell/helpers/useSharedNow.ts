import { useSyncExternalStore } from 'react'

const tick = 30_000
const listeners = new Set<() => void>()
let now = Date.now()
let timer: ReturnType<typeof setInterval> | undefined

/** The present time in milliseconds, the same for all relative times on the screen. */
export const useSharedNow = () => useSyncExternalStore(subscribeSharedNow, () => now)

export function subscribeSharedNow(listener: () => void) {
  // Each subscription ends on its own, also when one function listens twice.
  const own = () => listener()
  listeners.add(own)
  if (listeners.size === 1) {
    advance()
    timer = setInterval(advance, tick)
    window.addEventListener('focus', advance)
  }
  return () => {
    if (!listeners.delete(own) || listeners.size > 0) return
    clearInterval(timer)
    window.removeEventListener('focus', advance)
  }
}

function advance() {
  now = Date.now()
  for (const listener of [...listeners]) listener()
}
