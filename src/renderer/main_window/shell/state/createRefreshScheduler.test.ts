/*
 * Runs the scheduler on a fake clock, with bare event targets in place of the page and the window.
 * The tests drive it through requests, state changes and visibility, and count the loads that
 * follow. `tellState` holds the listener that the scheduler's subscription registers, so a test
 * can send news as the application would.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRefreshScheduler } from './createRefreshScheduler.ts'

type StateChange = { workspaceId: string; streamId: string; revision: number }

let page: EventTarget & { hidden: boolean }
let tellState: (change: StateChange) => void
const endSubscription = vi.fn()

beforeEach(() => {
  // `performance` is faked too, because the scheduler works out its waiting times from
  // `performance.now()`.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'],
  })
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  const tav = {
    onRoutineStateChanged: (listener: typeof tellState) => {
      tellState = listener
      return endSubscription
    },
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { tav }))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Moves no time, but lets promise callbacks run, such as those after a load's end.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)
function show(hidden: boolean) {
  page.hidden = hidden
  page.dispatchEvent(new Event('visibilitychange'))
}

test('requests during a load give one more load, which outdates the first', async () => {
  const loads: { isCurrent: () => boolean; end: () => void }[] = []
  const scheduler = createRefreshScheduler(
    (isCurrent) => new Promise((end) => loads.push({ isCurrent, end })),
  )
  // The first load began on creation and still runs, so these three only mark that one more is
  // wanted.
  for (let i = 0; i < 3; i++) scheduler.request()
  expect(loads).toHaveLength(1)
  loads[0]!.end()
  await settle()
  expect(loads.map(({ isCurrent }) => isCurrent())).toEqual([false, true])

  scheduler.dispose()
  expect(loads[1]!.isCurrent()).toBe(false)
  loads[1]!.end()
  // Long enough for two ticks of the minute's interval, had it not been cleared.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(loads).toHaveLength(2)
  expect(endSubscription).toHaveBeenCalledOnce()
})

test('changes load no more often than wanted, and never for a hidden window', async () => {
  const load = vi.fn().mockRejectedValue(new Error('A failed load is tried again'))
  const { request, changed, dispose } = createRefreshScheduler(load, undefined, {
    stateIntervalMs: 5000,
  })
  // The first load started at 0, so with an interval of 5000 a change at 1000 is due at 5000, 4000
  // later. The two changes share that one load.
  await vi.advanceTimersByTimeAsync(1000)
  const change = { workspaceId: 'w', streamId: 's', revision: 3 }
  tellState(change)
  changed()
  await vi.advanceTimersByTimeAsync(3999)
  expect(load).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(load).toHaveBeenCalledTimes(2)

  // Repeated and older news are none.
  tellState(change)
  tellState({ ...change, revision: 2 })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(load).toHaveBeenCalledTimes(2)

  // While hidden, a change stays due without loading and the minute's tick asks for nothing; only
  // an explicit request gets through.
  show(true)
  changed()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(load).toHaveBeenCalledTimes(2)
  request()
  await settle()
  expect(load).toHaveBeenCalledTimes(3)
  show(false)
  await settle()
  expect(load).toHaveBeenCalledTimes(4)
  // The interval has run since creation. The clock stands at 135 seconds here, so the next minute
  // passes just one tick, at 180.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(load).toHaveBeenCalledTimes(5)
  dispose()
})
