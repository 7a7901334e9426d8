/*
 * Checks when `followUsage` loads, with fake timers and a stubbed `window.tav` whose listeners the
 * test calls itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RunEventNotice } from '../../../../../shared/records/runs.ts'
import { followUsage } from './followUsage.ts'

let show: (foreground: boolean) => void
let tell: (notice: RunEventNotice) => void
const end = vi.fn()

beforeEach(() => {
  vi.useFakeTimers()
  const tav = {
    onWindowForegroundChanged(listener: typeof show) {
      show = listener
      // Reports the foreground during subscription, which sets off the first load without waiting
      // for a tick.
      listener(true)
      return end
    },
    onRunEvent(listener: typeof tell) {
      tell = listener
      return end
    },
  }
  vi.stubGlobal('window', { tav })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const endRun = () => tell({ event: { type: 'completed' } } as RunEventNotice)

test('the usage is read while the user is there, and anew once after runs', async () => {
  const load = vi.fn(async (_refresh: boolean) => {})
  const stop = followUsage(load)
  // One load comes at once and one at the tick after 300,000 ms, both without a refresh as no run
  // has ended.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(load.mock.calls).toEqual([[false], [false]])

  // Each end restarts the wait of 750 ms, so runs 300 ms apart never let it elapse. After the loop
  // 300 ms have passed, and 450 more complete it.
  for (let run = 0; run < 3; run++) {
    endRun()
    await vi.advanceTimersByTimeAsync(300)
  }
  expect(load).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(450)
  expect(load.mock.calls.slice(2)).toEqual([[true]])

  // In the background nothing loads, but the ended run is remembered and turns the next load into
  // a refresh.
  show(false)
  endRun()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(load).toHaveBeenCalledTimes(3)
  show(true)
  expect(load.mock.calls.slice(3)).toEqual([[true]])

  stop()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(load).toHaveBeenCalledTimes(4)
  expect(end).toHaveBeenCalledTimes(2)
})
