import { useSyncExternalStore } from 'react'
import { shareSource } from './shareSource.ts'

const tick = 30_000
let now = Date.now()

const clock = shareSource(() => {
  advance()
  // Looks more often than it tells: after a sleep nobody should read what is long over, nor
  // yesterday's date after midnight.
  const timer = setInterval(() => {
    const isNewDay = new Date().getDate() !== new Date(now).getDate()
    if (isNewDay || Math.abs(Date.now() - now) >= tick) advance()
  }, 5000)
  window.addEventListener('focus', advance)
  return () => {
    clearInterval(timer)
    window.removeEventListener('focus', advance)
  }
})

/** The present time in milliseconds, the same for all relative times on the screen. */
export const useSharedNow = () => useSyncExternalStore(clock.subscribe, () => now)

function advance() {
  now = Date.now()
  clock.tell()
}
