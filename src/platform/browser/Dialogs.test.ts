/*
 * Drives the dialogs in a running browser through the keyboard: a test starts a dialog without
 * awaiting it, reads it in the page, presses keys and only then awaits the answer. Awaiting it
 * sooner would hang, since nothing else answers. The tests share one browser and its folder, so
 * those with files of their own each make a folder in it.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  eventually,
  nextNotice,
  press,
  readAloud,
  startTestBrowser,
  type TestBrowser,
} from './openTestWindow.ts'

let browser: TestBrowser
beforeAll(async () => {
  browser = await startTestBrowser()
})
afterAll(() => browser?.close())

test('the user answers a message, and the page notices nothing of it', async () => {
  const window = await browser.open()
  // Focusing the textarea fires focusin too, but events aimed at it are left out, so seen gets
  // only what the dialog lets through to the rest of the page.
  await browser.run(
    window,
    `window.seen = []
    for (const type of ['keydown', 'click', 'focusin']) {
      addEventListener(type, ({ target }) => {
        if (target.tagName !== 'TEXTAREA') seen.push(type)
      }, true)
    }
    document.querySelector('textarea').focus()`,
  )
  const question = {
    type: 'warning' as const,
    title: 'Notes',
    message: 'Throw the notes away?',
    detail: "They can't be brought back.",
    buttons: ['Throw away', 'Keep'],
    cancelButton: 1,
  }
  const thrown = browser.dialogs.message(question)
  expect(await readAloud(window, 'alertdialog', 'button')).toEqual([
    'Throw the notes away?',
    'Keep',
    'Throw away',
  ])
  await press(window, 'Enter')
  // The answer is an index into buttons, not a place in the reading order: 'Throw away' is read
  // last but is number 0, and Enter chose it.
  expect(await thrown).toBe(0)

  const kept = browser.dialogs.message(question)
  await readAloud(window, 'alertdialog')
  await press(window, 'Escape')
  expect(await kept).toBe(1)
  expect(await browser.run(window, '[seen, document.activeElement.tagName]')).toEqual([
    [],
    'TEXTAREA',
  ])
})

test("the page's own code cannot answer for the user", async () => {
  const window = await browser.open()
  const chosen = browser.dialogs.open({ title: 'Choose a folder', choose: 'folders' })
  await readAloud(window, 'dialog')
  // Synthetic double clicks go to every child of the root element, 10 pixels apart down the
  // middle. Had one of them chosen a folder, the answer below would not be null.
  await browser.run(
    window,
    `for (const element of document.documentElement.children) {
      for (let y = 0; y < innerHeight; y += 10) {
        const place = { clientX: innerWidth / 2, clientY: y, detail: 1 }
        element.dispatchEvent(new MouseEvent('dblclick', place))
      }
    }`,
  )
  await press(window, 'Escape')
  expect(await chosen).toBeNull()
})

test('files are chosen by keyboard, of the wanted kind only', async () => {
  const window = await browser.open()
  const folder = join(browser.folder, 'documents')
  await mkdir(join(folder, 'Reports'), { recursive: true })
  for (const name of ['a.csv', 'b.zip', 'C.ZIP', '.hidden.zip']) {
    await writeFile(join(folder, name), '')
  }

  const chosen = browser.dialogs.open({
    title: 'Choose documents',
    choose: 'files',
    multiple: true,
    defaultPath: folder,
    filters: [{ name: 'Archives', extensions: ['zip'] }],
  })
  // The filter ignores case, hidden files are left out, and folders stay in the list whatever the
  // filter.
  expect(await readAloud(window, 'option')).toEqual(['Reports', 'b.zip', 'C.ZIP'])
  // Reports is listed but isn't among the answers, as only files were asked for.
  await press(window, 'Control+a', 'Enter')
  expect(await chosen).toEqual([join(folder, 'b.zip'), join(folder, 'C.ZIP')])

  const cancelled = browser.dialogs.open({ title: 'Choose', choose: 'files', defaultPath: folder })
  await readAloud(window, 'option')
  await press(window, 'Escape')
  expect(await cancelled).toBeNull()
})

test('saving asks before it replaces a file, and creates nothing itself', async () => {
  const window = await browser.open()
  const folder = join(browser.folder, 'exports')
  await mkdir(folder)
  await writeFile(join(folder, 'history.csv'), '')

  const saved = browser.dialogs.save({
    title: 'Export history',
    defaultPath: join(folder, 'history.csv'),
    filters: [{ name: 'CSV', extensions: ['csv'] }],
  })
  await readAloud(window, 'option')
  await press(window, 'Enter')
  await eventually(() => readAloud(window, 'button')).toContain('Replace')
  // The name without its extension is selected.
  await press(window, 'autumn', 'Enter')
  // The typed word takes the place of 'history', and '.csv' stays.
  expect(await saved).toBe(join(folder, 'autumn.csv'))
  expect(await readdir(folder)).toEqual(['history.csv'])
})

test('dialogs do without a window, and without a living page', async () => {
  const answerAlone = async (dialog: Promise<unknown>) => {
    await eventually(() => browser.windows.dialogs.length).toBe(1)
    const [own] = browser.windows.dialogs
    expect(await readAloud(own!, 'alertdialog')).toEqual(['It stopped.'])
    await press(own!, 'Enter')
    await dialog
    // The window is destroyed before the promise resolves, so the list is already empty here.
    expect(browser.windows.dialogs).toEqual([])
  }
  await answerAlone(browser.dialogs.error('It stopped.', 'Start it again.'))

  const window = await browser.open()
  window.page.send('Page.crash').catch(() => {})
  // Without this wait the dialog could still be drawn in the dying page.
  await nextNotice(window, 'pageGone')
  await answerAlone(
    browser.dialogs.message({ type: 'info', title: 'Tavrin', message: 'It stopped.' }),
  )
  await window.reload()

  // A dialog that was open when its page died is asked again.
  const interrupted = browser.dialogs.message({ type: 'info', title: '', message: 'It stopped.' })
  // The dialog must be in the page before the crash, or this would only repeat the case above.
  await readAloud(window, 'alertdialog')
  window.page.send('Page.crash').catch(() => {})
  await answerAlone(interrupted)
})
