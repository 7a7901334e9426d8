import { spawnSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import { startDisplay } from '../../../test/support/startDisplay.ts'
import { eventually, startTestBrowser } from './openTestWindow.ts'

const missing = ['Xvfb', 'openbox', 'xdotool'].filter(
  (program) => spawnSync('which', [program]).status !== 0,
)
const reason = missing.length > 0 ? ` (needs ${missing.join(', ')})` : ''

test.skipIf(reason !== '')(
  `a refused closing keeps the window with its unsaved text${reason}`,
  async () => {
    process.env.DISPLAY = await startDisplay()
    onTestFinished(() => void delete process.env.DISPLAY)
    const browser = await startTestBrowser({ headless: false })
    onTestFinished(browser.close)
    const window = await browser.open()
    const notices: string[] = []
    for (const notice of ['show', 'hide', 'minimize', 'restore', 'closed'] as const) {
      window.on(notice, () => notices.push(notice))
    }
    const hold = window.on('close', (close) => {
      close.refuse()
      window.hide()
    })
    const state = () =>
      browser.run(window, `document.querySelector('textarea').value + document.visibilityState`)
    await eventually(() => window.isFocused()).toBe(true)
    await browser.run(window, `document.querySelector('textarea').focus()`)
    press('type unsaved')
    await eventually(state).toBe('unsavedvisible')

    press('key alt+F4')
    await eventually(state).toBe('unsavedhidden')
    expect([window.isVisible(), window.isFocused(), window.isDestroyed()]).toEqual([
      false,
      false,
      false,
    ])
    window.show()
    await eventually(state).toBe('unsavedvisible')

    // The window manager may not know the window yet.
    await eventually(() => {
      press('search --name Tavrin windowminimize')
      return window.isMinimized()
    }).toBe(true)
    window.restore()
    window.focus()
    await eventually(() => window.isMinimized()).toBe(false)

    window.hide()
    await eventually(state).toBe('unsavedhidden')
    await window.reload()
    expect(await state()).toBe('hidden')
    window.show()

    hold()
    await eventually(() => window.isFocused()).toBe(true)
    press('key alt+F4')
    await eventually(() => window.isDestroyed()).toBe(true)
    // The page tells late that it was hidden: after a quick return that looks like a short minimising.
    expect(notices.join(' ')).toMatch(
      /^hide show (minimize restore )+hide show (minimize restore )*closed$/,
    )

    // The browser ends with its last window, and starts again for the next.
    expect(await browser.run(await browser.open(), 'document.title')).toBe('Tavrin')
  },
)

function press(actions: string) {
  const { status, stderr } = spawnSync('xdotool', actions.split(' '))
  if (status !== 0) throw new Error(String(stderr))
}
