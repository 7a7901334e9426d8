/*
 * Runs one long scenario against a visible browser window on a display of its own, with xdotool
 * pressing keys as a user would. The window is refused its closing, hidden, shown, minimised,
 * reloaded and at last closed, and each step waits by polling, since the window manager and the
 * browser act in their own time. The notices collected on the way are compared as one sequence at
 * the end.
 */
import { spawnSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startDisplay } from '../../../test/support/startDisplay.ts'
import { eventually, startTestBrowser } from './openTestWindow.ts'

const missing = ['Xvfb', 'openbox', 'xdotool'].filter(
  (program) => spawnSync('which', [program]).status !== 0,
)
/**
 * An empty reason lets the test run. With just openbox missing, the title ends in " (needs
 * openbox)" and the test is skipped.
 */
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
    // Text and visibility come back as one string, so a single comparison checks both.
    // "unsavedhidden" means that the window is hidden and the text is still there.
    const state = () =>
      browser.run(window, `document.querySelector('textarea').value + document.visibilityState`)
    await eventually(() => window.isFocused()).toBe(true)
    await browser.run(window, `document.querySelector('textarea').focus()`)
    // Selecting all first makes a repeated press harmless, because the typing replaces the earlier
    // text instead of adding to it.
    await pressUntil('key ctrl+a type unsaved', async () => (await state()) === 'unsavedvisible')

    await pressUntil('key alt+F4', async () => (await state()) === 'unsavedhidden')
    expect([window.isVisible(), window.isFocused(), window.isDestroyed()]).toEqual([
      false,
      false,
      false,
    ])
    window.show()
    await eventually(state).toBe('unsavedvisible')

    await pressUntil('search --name Tavrin windowminimize', () => window.isMinimized())
    window.restore()
    window.focus()
    await eventually(() => window.isMinimized()).toBe(false)

    window.hide()
    await eventually(state).toBe('unsavedhidden')
    await window.reload()
    // The reload has emptied the text field, so the visibility stands alone, and the reload has
    // not brought the window forward.
    expect(await state()).toBe('hidden')
    window.show()

    // Ends the refusal, so that the next alt+F4 can destroy the window.
    hold()
    await eventually(() => window.isFocused()).toBe(true)
    await pressUntil('key alt+F4', () => window.isDestroyed())
    // The page tells late that it was hidden: after a quick return that looks like a short minimising.
    expect(notices.join(' ')).toMatch(
      /^hide show (minimize restore )+hide show (minimize restore )*(minimize )?closed$/,
    )

    // The browser ends with its last window, and starts again for the next.
    expect(await browser.run(await browser.open(), 'document.title')).toBe('Tavrin')
  },
)

/** The window manager may not know the window yet, or where the keyboard is: then the user presses again. */
async function pressUntil(actions: string, isDone: () => boolean | Promise<boolean>) {
  for (let looks = 0; !(await isDone()); looks++) {
    // Looks about every 50 ms but presses at looks 0, 60, 120 and so on, roughly three seconds
    // apart, which gives a slow reaction time to show. The loop has no limit of its own and relies
    // on the time limit of the test.
    if (looks % 60 === 0) {
      const { status, stderr } = spawnSync('xdotool', actions.split(' '))
      if (status !== 0) throw new Error(String(stderr))
    }
    await wait(50)
  }
}
