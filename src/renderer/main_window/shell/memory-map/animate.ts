/**
 * Calls with the part of the way that is done, at once and in each frame until it is whole. Takes no
 * time for those who have asked the system for less movement. Returns how to stop.
 */
export function animate(duration: number, step: (part: number) => void) {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  const started = performance.now()
  let frame = 0
  const next = () => {
    const time = duration > 0 && !isCalm ? (performance.now() - started) / duration : 1
    if (time < 1) frame = requestAnimationFrame(next)
    step(1 - Math.max(0, 1 - time) ** 3)
  }
  next()
  return () => cancelAnimationFrame(frame)
}
