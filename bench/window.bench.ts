/*
 * Measures the whole application with a large workspace: its start against a bare browser, then
 * letters, the map and the day's overview against a mere frame. The preparation has an order: the
 * workspace is made and set active, a first window accepts the terms and settles, and it quits
 * before the measured starts use the same folder. For the window measurements the page times
 * itself, from the input event to the painted result, so the way between this process and the
 * browser does not count.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { currentPrivacyVersion, currentTermsVersion } from '../src/shared/records/legal.ts'
import { startWindow } from '../test/support/startWindow.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, middle, report } from './report.ts'
import { buildMeasuredStart, firstStartMs, startBareBrowser, startProgram, stop } from './starts.ts'

// What a user with 10,000 documents waits for.
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// Retries the removal a few times, because processes that are just ending can still hold or write
// files in the folder.
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
const workspace = join(folder, 'Work')
await makeWorkspace(workspace, 10_000)
/**
 * This lies in the `data` folder that `startProgram` passes as the user data directory, so the
 * measured starts find this workspace as the active one.
 */
const settings = new SettingsStore(join(folder, 'data/settings.json'))
await settings.setActiveWorkspace(workspace, true)

const first = await startWindow(folder)
await first.invoke('legal.accept', {
  termsVersion: currentTermsVersion,
  privacyVersion: currentPrivacyVersion,
})
// Documents of other programs get their ids, and the search its index.
await wait(15_000)
await first.quit()

const measuredStart = await buildMeasuredStart()
/**
 * One start goes ahead untimed and is left running for the whole wait before it is stopped.
 * Stopping it sooner could leave the timed starts with work that belongs to a first start.
 */
const stopFirst = await openToDocuments()
await wait(firstStartMs)
await stopFirst()
const [start, plainStart] = await medianTimes(3, openToDocuments, openPlainPage)
report('Start until the documents are on the screen, against an empty page', start, plainStart)

const { page, quit } = await startWindow(folder)
await page.setViewportSize({ width: 1440, height: 900 })
await page.getByRole('link', { name: 'Memory', exact: true }).click()
await page.getByRole('link', { name: 'Browse' }).click()
await page.getByText('memories in this workspace').waitFor()
await wait(10_000)
/**
 * Shift changes nothing on the page, so this is the time of a key press with its frames alone. The
 * reports below all use it as their floor.
 */
const frame = await timeInPage(page, 'nothing', async () => {
  await page.keyboard.press('Shift')
})

const filter = page.getByRole('searchbox', { name: 'Filter all memory' })
report(
  'A letter in the list’s filter until the list is painted, against a frame',
  await letterTime(filter, 'list'),
  frame,
)
await page.keyboard.press('Control+k')
const search = page.getByRole('textbox', { name: 'Search memory' })
report(
  'A letter in search until its answer is painted, against a frame',
  await letterTime(search, 'dialog'),
  frame,
)
await page.keyboard.press('Escape')

// The two openings are reported apart, as the first can include work that the second finds done.
// Going back to Browse in between makes the next click open the map again.
for (const time of ['first', 'second']) {
  const drawn = await timeInPage(page, 'map', () =>
    page.getByRole('link', { name: 'Explorer' }).click(),
  )
  report(`Opening the map the ${time} time until it is drawn whole, against a frame`, drawn, frame)
  await page.getByRole('link', { name: 'Browse' }).click()
  await wait(500)
}
const overviews: number[] = []
for (let time = 0; time < 5; time++) {
  const today = page.getByRole('link', { name: 'Today', exact: true })
  overviews.push(await timeInPage(page, 'overview', () => today.click()))
  await wait(500)
  // Leaves the overview before the next round. Its panels would otherwise still be in the document
  // and the wait for them would end at once.
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await wait(500)
}
report(
  'Opening the day’s overview, against a press that only waits for its frames',
  middle(overviews),
  frame,
  1.5,
)
await quit()

/** The median for letters that all change what is shown. */
async function letterTime(field: Locator, awaited: 'list' | 'dialog') {
  const times: number[] = []
  for (const letter of 'aeost') {
    await field.fill('')
    // Gives the emptied field time to show everything again. The count of documents taken before
    // the letter has to be the unfiltered one; for the list, a letter that leaves this count
    // unchanged would wait without end.
    await wait(1000)
    times.push(await timeInPage(page, awaited, () => page.keyboard.type(letter)))
  }
  return middle(times)
}

/**
 * Hands back the function that stops the program, so that the start and the stop are separate
 * steps for the caller.
 */
async function openToDocuments() {
  const child = await startProgram(measuredStart, folder, 'documents')
  return () => stop(child)
}

async function openPlainPage() {
  const { process } = await startBareBrowser(folder)
  return () => stop(process)
}

/**
 * How long the page takes from a key or a press until what it brings has been painted: a change of
 * the list or of the dialog, the whole map, the day's panels, or nothing but the next frame.
 */
async function timeInPage(
  page: Page,
  awaited: 'nothing' | 'list' | 'dialog' | 'map' | 'overview',
  act: () => Promise<unknown>,
) {
  // Everything is put in place before `act`: the listeners, and for the list the count to compare
  // with. The function runs in the page, so it defines its own helpers and receives the awaited
  // part as an argument.
  await page.evaluate((part) => {
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    const pressed = new Promise<number>((resolve) => {
      for (const type of ['keydown', 'pointerdown']) {
        // The time stamp of the event is on the same clock as `performance.now()`, so a delay
        // before the page gets to handle the input is included. Listening in the capture phase
        // hears the event even if a handler further down stops it.
        addEventListener(type, (event) => resolve(event.timeStamp), { capture: true, once: true })
      }
    })
    // Takes the number as text, such as "1,234" from "1,234 matching". It is just compared for
    // equality, so it needs no parsing.
    const countOfDocuments = () =>
      /([\d,]+)\s*(matching|memories)/.exec(document.querySelector('main')?.textContent ?? '')?.[1]
    // Looks at one row of pixels halfway down the last canvas. Any colour or alpha value above 0
    // counts as drawn; without a canvas the answer is false and the wait goes on.
    const isMapDrawn = () => {
      const signs = [...document.querySelectorAll('canvas')].at(-1)
      const row = signs?.getContext('2d')?.getImageData(0, signs.height / 2, signs.width, 1)
      return row?.data.some((value) => value > 0) ?? false
    }
    // Just the function named by `part` is called, so the other waits do not run or cost time.
    const shown = {
      nothing: async () => {},
      overview: async () => {
        while (!document.querySelector('[data-panel]')) await nextFrame()
      },
      list: async () => {
        const before = countOfDocuments()
        while (countOfDocuments() === before) await nextFrame()
      },
      dialog: async () => {
        while (!document.querySelector('dialog li')) await nextFrame()
      },
      map: async () => {
        while (!isMapDrawn()) await nextFrame()
      },
    }[part]()
    const painted = Promise.all([pressed, shown]).then(async ([start]) => {
      // A frame callback runs before its frame is painted. The second one therefore comes after
      // the first frame, with the awaited change in it, has been drawn.
      await nextFrame()
      await nextFrame()
      return performance.now() - start
    })
    // The promise is kept on the window and not returned, because `evaluate` would wait for it and
    // the key that settles it would not be pressed.
    Object.assign(window, { painted })
  }, awaited)
  await act()
  return page.evaluate(() => (window as unknown as { painted: Promise<number> }).painted)
}
