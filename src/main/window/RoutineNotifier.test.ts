/*
 * Runs the notifier against one fake window, whose state the test changes between calls, and
 * collects what would be shown on the desktop.
 */
import { expect, test, vi } from 'vitest'
import type { DesktopWindow, NotificationOptions } from '../../platform/Desktop.ts'
import { RoutineNotifier } from './RoutineNotifier.ts'

test('the desktop tells of a routine unless the user is looking at the window', async () => {
  const window = { visible: true, minimized: false, focused: true }
  const shown: NotificationOptions[] = []
  const open = vi.fn()
  const notifier = new RoutineNotifier({
    windows: {
      create: () => Promise.reject(new Error('Not asked for.')),
      focused: () => null,
      all: () => [
        {
          isVisible: () => window.visible,
          isMinimized: () => window.minimized,
          isFocused: () => window.focused,
        } as DesktopWindow,
      ],
    },
    notifications: { show: async (options) => shown.push(options) > 0 },
    icon: '/icon.png',
    open,
  })
  const notice = { title: 'Weekly review', body: 'It needs you.', occurrenceId: 'review' }
  // The window is visible, not minimized and focused, so the notice is held back.
  await notifier.notify(notice)
  expect(shown).toEqual([])
  for (const change of [{ focused: false }, { visible: false }, { minimized: true }]) {
    // Goes back to a window in use each time, so that the one changed property alone must bring
    // the notice.
    Object.assign(window, { visible: true, minimized: false, focused: true }, change)
    await notifier.notify(notice)
  }
  expect(shown.map(({ title }) => title)).toEqual(Array(3).fill('Weekly review'))
  // The notice's own callback takes no argument; the notifier has already bound the occurrence to
  // it.
  shown[0]!.open()
  expect(open).toHaveBeenCalledWith('review')
})
