/*
 * Drives the drawn menu in a started test browser with key presses and mouse events, then checks
 * what the page shows and which callbacks ran. Each test starts its own browser and has it closed
 * when the test finishes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { eventually, press, readAloud, startTestBrowser } from './openTestWindow.ts'

test('keys and mouse reach every entry, which finds the page as the user left it', async () => {
  const asked: string[] = []
  const browser = await startTestBrowser({ quit: () => asked.push('quit') })
  onTestFinished(browser.close)
  browser.menu.set([
    {
      text: 'File',
      entries: [
        { kind: 'action', text: 'About Tavrin', action: () => asked.push('about') },
        { kind: 'separator' },
        { kind: 'standard', action: 'quit' },
      ],
    },
    {
      text: 'Edit',
      entries: [
        { kind: 'standard', action: 'cut' },
        { kind: 'standard', action: 'paste' },
      ],
    },
  ])
  const window = await browser.open()
  const text = () => browser.run(window, 'document.querySelector("textarea").value')
  await browser.run(window, `document.querySelector('textarea').focus()`)
  // Control+a selects the text that Cut must take later, so losing the focus or the selection to
  // the menu would fail the test.
  await press(window, 'Hello', 'Control+a')

  expect(await readAloud(window, 'menuitem')).toEqual(['File', 'Edit'])
  await press(window, 'Alt+e')
  expect(await readAloud(window, 'menuitem')).toEqual([
    'File',
    'Edit',
    'Cut Ctrl+X',
    'Paste Ctrl+V',
  ])
  // Enter takes Cut, the first entry of the menu that Alt+e opened.
  await press(window, 'Enter')
  await eventually(text).toBe('')
  // The first click lands in the bar and opens Edit, the second lands below it on Paste.
  for (const [x, y] of [
    [60, 15],
    [60, 75],
  ]) {
    const point = { x: x!, y: y!, button: 'left' as const, clickCount: 1 }
    await window.page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...point })
    await window.page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...point })
  }
  await eventually(text).toBe('Hello')

  // About is chosen through its menu, while Control+q has to work with no menu open.
  await press(window, 'Alt+f', 'Enter', 'Control+q')
  await eventually(() => asked).toEqual(['about', 'quit'])
})

test('the page begins below a menu that came before its first element', async () => {
  const browser = await startTestBrowser()
  onTestFinished(browser.close)
  const window = await browser.open()
  // The global keeps the removed element reachable, so that it can return after the menu is set.
  await browser.run(window, 'globalThis.root = document.documentElement; root.remove()')
  browser.menu.set([{ text: 'File', entries: [{ kind: 'standard', action: 'quit' }] }])
  await browser.run(window, 'document.append(root)')
  await eventually(() => browser.run(window, 'getComputedStyle(root).paddingTop')).toBe('30px')
})
