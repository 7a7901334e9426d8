import { subscribeRoutineStateChanges } from './subscribeRoutineStateChanges.ts'

const tick = 60_000

interface Options {
  /** The least time from one load to the next that a change asks for. */
  stateIntervalMs?: number
  /** Load when the window gains the focus. */
  focus?: boolean
  /** Load at once. */
  initial?: boolean
}

export type RefreshScheduler = ReturnType<typeof createRefreshScheduler>

/**
 * Decides when a screen reads again what the application keeps: on request, after changes, each
 * minute and when the user comes back. Never two loads at once, and none for a hidden window unless
 * it is requested.
 * @param load Drops its result when `isCurrent` has turned false: it is no longer wanted.
 * @param onCycle Hears of each new load and of the end, so that it can stop the last load's work.
 */
export function createRefreshScheduler(
  load: (isCurrent: () => boolean) => Promise<void>,
  onCycle: () => void = () => {},
  { stateIntervalMs = 0, focus = true, initial = true }: Options = {},
) {
  let disposed = false
  let running = false
  let requestedAgain = false
  let generation = 0
  let lastStart = Number.NEGATIVE_INFINITY
  let due = Number.POSITIVE_INFINITY
  /** The next load also runs in a hidden window. */
  let forced = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function proceed() {
    if (disposed || running || due === Number.POSITIVE_INFINITY) return
    clearTimeout(timer)
    if (document.hidden && !forced) return
    const wait = due - performance.now()
    if (wait > 0) {
      timer = setTimeout(proceed, wait)
      return
    }
    due = Number.POSITIVE_INFINITY
    forced = false
    void run()
  }

  async function run() {
    running = true
    lastStart = performance.now()
    const own = ++generation
    onCycle()
    // What a failed load means is for the screen to show; the next trigger tries again.
    await load(() => own === generation).catch(() => {})
    running = false
    if (requestedAgain) due = performance.now()
    requestedAgain = false
    proceed()
  }

  /** Loads now, or once more after the load that runs. */
  function request() {
    if (disposed) return
    forced = true
    if (running) {
      requestedAgain = true
      return
    }
    due = performance.now()
    proceed()
  }

  /** What the screen shows has changed. */
  function changed() {
    if (disposed) return
    due = Math.min(due, Math.max(performance.now(), lastStart + stateIntervalMs))
    proceed()
  }

  const requestWhenVisible = () => {
    if (!document.hidden) request()
  }
  const endStateChanges = subscribeRoutineStateChanges(changed)
  const interval = setInterval(requestWhenVisible, tick)
  document.addEventListener('visibilitychange', requestWhenVisible)
  if (focus) window.addEventListener('focus', request)
  if (initial) request()

  function dispose() {
    if (disposed) return
    disposed = true
    generation++
    onCycle()
    endStateChanges()
    clearInterval(interval)
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', requestWhenVisible)
    window.removeEventListener('focus', request)
  }

  return { request, changed, dispose }
}
