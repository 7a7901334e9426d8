/*
 * Checks the shared timezone against a hand-made bridge whose loads stay open until the test
 * answers them, so that a change can be placed between the start of a load and its end.
 */
import { expect, test, vi } from 'vitest'
import {
  effectiveWorkspaceTimezone,
  setWorkspaceTimezone,
  subscribeWorkspaceTimezone,
} from './workspaceTimezone.ts'

const zone = (effectiveTimezone: string) => ({
  preference: effectiveTimezone,
  systemTimezone: 'Europe/Berlin',
  effectiveTimezone,
})

test('a change always wins over a load that began before it', async () => {
  const answers: ((timezone: ReturnType<typeof zone>) => void)[] = []
  let tellChange: typeof setWorkspaceTimezone
  let tellWorkspace: (event: { type: string }) => void
  const end = vi.fn()
  const tav = {
    // Each load leaves its resolver here: the first belongs to the subscription, the second to the
    // workspace that is opened later.
    invoke: () => new Promise((resolve) => answers.push(resolve)),
    onWorkspaceTimezoneChanged: (listener: typeof tellChange) => {
      tellChange = listener
      return end
    },
    onWorkspaceEvent: (listener: typeof tellWorkspace) => {
      tellWorkspace = listener
      return end
    },
  }
  vi.stubGlobal('window', { tav })
  const heard = vi.fn()
  const unsubscribe = subscribeWorkspaceTimezone(heard)

  tellChange!(zone('Asia/Tokyo'))
  answers[0]!(zone('Europe/Paris'))
  await vi.waitFor(() => expect(effectiveWorkspaceTimezone()).toBe('Asia/Tokyo'))
  tellWorkspace!({ type: 'opened' })
  answers[1]!(zone('Europe/Rome'))
  await vi.waitFor(() => expect(effectiveWorkspaceTimezone()).toBe('Europe/Rome'))
  setWorkspaceTimezone(zone('Europe/Rome'))
  // Tokyo and Rome are the two calls; neither the late answer of Paris nor the repeated Rome is
  // told.
  expect(heard).toHaveBeenCalledTimes(2)

  unsubscribe()
  unsubscribe()
  // Once for each of the two listeners, although unsubscribe ran twice.
  expect(end).toHaveBeenCalledTimes(2)
})
