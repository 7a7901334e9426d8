/*
 * Checks how the monitor reports changes to a listener while its network answers true, then false,
 * then throws.
 */
import { expect, test, vi } from 'vitest'
import { TestClock } from '../../../test/support/TestClock.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ConnectivityMonitor } from './ConnectivityMonitor.ts'

test('changes are told while somebody listens, and a failing question is recorded once', async () => {
  const clock = new TestClock()
  const isOnline = vi.fn(() => true)
  const monitor = new ConnectivityMonitor({ clock, network: { isOnline } })
  const changes: boolean[] = []
  const remove = monitor.onChange(() => changes.push(monitor.isOnline()))
  const capture = vi.spyOn(diagnostics, 'capture')

  await clock.advance(60_000)
  isOnline.mockReturnValue(false)
  await clock.advance(60_000)
  isOnline.mockImplementation(() => {
    throw new Error('No answer')
  })
  await clock.advance(60_000)
  // A question that throws counts as online, so the failure shows as a change back to true.
  expect(changes).toEqual([false, true])
  expect(capture).toHaveBeenCalledOnce()

  remove()
  // Removing the last listener also cancels the timer for the next look.
  expect(clock.waiting).toBe(0)
})
