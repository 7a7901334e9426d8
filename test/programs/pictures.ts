/*
 * Runs the application three times side by side, with a full, an empty and a failing memory, each
 * in a temporary home of its own. Every run walks through `pages` and saves one picture for each
 * of the `looks`. Once all three are done, an HTML table of these files is opened in a browser and
 * captured as one image. The file names tie the two halves together: `photograph` writes them and
 * `composeSheet` builds them again.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { findBrowser } from '../../src/platform/browser/findBrowser.ts'
import { ChannelContract } from '../../src/shared/contract/ChannelContract.ts'
import { ProductError } from '../../src/shared/errors/ProductError.ts'
import type { RoutineId } from '../../src/shared/records/routines.ts'
import { prepareDemonstration } from '../agents/demonstration/prepareDemonstration.ts'
import { prepareMemory } from '../agents/demonstration/prepareMemory.ts'
import { AnswerTable } from '../support/AnswerTable.ts'
import { startWindow } from '../support/startWindow.ts'

// Photographs every page of the window, and puts all pictures on one sheet, `dist/pictures/pages.webp`.
// That of `docs/` is a copy.

const pages = {
  Today: '/today?view=overview',
  Briefing: '/today?view=briefing',
  Calendar: '/today?view=calendar',
  Tasks: '/today?view=tasks',
  'Time returned': '/today/time-returned',
  Conversation: '/conversations',
  'Import of conversations': '/conversations/import',
  Routines: '/work?tab=routines',
  Queue: '/work?tab=queue',
  'Needs attention': '/work?tab=attention',
  History: '/work?tab=history',
  Explorer: '/memory/explorer',
  'Memory overview': '/memory/overview',
  Priorities: '/memory/priorities',
  Browse: '/memory/browse',
  People: '/memory/collection/person',
  'Import of documents': '/memory/import',
  'Memory health': '/memory/health',
  Activity: '/activity',
  Settings: '/settings',
  'AI settings': '/settings?section=ai',
  'Connector settings': '/settings?section=connectors',
  'Set-up': '/setup',
}
/**
 * Has no path in `pages`, since it is reached by a click. Only the full run opens it, so its row
 * stays blank in the other states.
 */
const openDocument = 'Document'
/** Without their answers, there is no page to photograph. */
const ofShell =
  /^(app|announcements|dashboard|diagnostics|legal|reporting|settings|setup|workspace)\./
const states = ['full', 'empty', 'failing']
const looks = [
  { theme: 'light', width: 1440 },
  { theme: 'light', width: 900 },
  { theme: 'dark', width: 1440 },
  { theme: 'dark', width: 900 },
] as const
const height = 900
/** Of the pictures on the sheet. */
const scale = 0.42

type Window = Awaited<ReturnType<typeof startWindow>>

const folder = resolve('dist/pictures')
const homes = mkdtempSync(join(tmpdir(), 'pictures-'))
// Also runs after an uncaught error. It has to be synchronous, because nothing asynchronous is
// finished once the process exits.
process.once('exit', () => rmSync(homes, { recursive: true, force: true }))
// Pictures of an earlier run would otherwise turn up on the new sheet.
rmSync(folder, { recursive: true, force: true })
mkdirSync(folder, { recursive: true })
await Promise.all([photographFull(), photographEmpty(), photographFailing()])
await composeSheet()
// Ends the process even if something still keeps it alive, and sets off the removal of the homes.
process.exit()

async function photographFull() {
  const home = join(homes, 'full')
  const agents = await prepareDemonstration(join(home, 'agents'))
  await prepareMemory(join(home, 'Birkholm'), join(home, 'data'))
  const window = await startWindow(home, { agents, isTrial: true })
  const { page, invoke } = window
  await page.getByRole('button', { name: 'Ask Tavrin' }).click()
  await page.getByPlaceholder('Ask Tavrin anything').fill('What is in my calendar today?')
  await page.keyboard.press('Enter')
  const due: RoutineId[] = ['calendar-refresh', 'email-triage', 'task-capture', 'working-picture']
  for (const routineId of due) await invoke('routines.runNow', { routineId })
  // Waits until nothing runs and no run is merely in line. Runs that wait for another reason do
  // not hold up the pictures.
  for (let isBusy = true; isBusy; ) {
    await page.waitForTimeout(2000)
    const { running, queued } = await invoke('routines.queue', {})
    isBusy = running.length > 0 || queued.some((run) => run.waitingReason === 'queued')
  }
  await photographAll('full', window)
  await goTo(page, pages.People)
  await page.getByRole('button', { name: 'Ben Ortiz' }).click()
  await photograph(page, openDocument, 'full')
  await window.quit()
}

async function photographEmpty() {
  const home = join(homes, 'empty')
  await prepareMemory(join(home, 'Birkholm'), join(home, 'data'), {})
  // The trial itself would begin to prepare the day.
  const window = await startWindow(home, { isTrial: true, table: new AnswerTable() })
  await photographAll('empty', window)
  await window.quit()
}

async function photographFailing() {
  const home = join(homes, 'failing')
  await prepareMemory(join(home, 'Birkholm'), join(home, 'data'))
  const fail = () => {
    throw new ProductError('internal', 'The disk could not be read.')
  }
  // Every channel outside the shell gets the failing answer: `routines.queue` fails, for example,
  // while a channel that begins with `settings.` is left out of the table.
  const channels = Object.keys(ChannelContract).filter((channel) => !ofShell.test(channel))
  const table = new AnswerTable(Object.fromEntries(channels.map((channel) => [channel, fail])))
  const window = await startWindow(home, { table })
  await photographAll('failing', window)
  await window.quit()
}

async function photographAll(state: string, { page }: Window) {
  for (const [name, path] of Object.entries(pages)) {
    await goTo(page, path)
    await photograph(page, name, state)
  }
}

async function goTo(page: Page, path: string) {
  // The last look leaves the window 900 wide, so each page is opened at 1440 again.
  await page.setViewportSize({ width: 1440, height })
  await page.evaluate((path) => {
    // As the window's own links do: without a key, the next place counts as the same visit.
    history.pushState({ key: path }, '', path)
    // `pushState` fires no event by itself, so the page has to be told that its address changed.
    dispatchEvent(new PopStateEvent('popstate'))
  }, path)
}

async function photograph(page: Page, name: string, state: string) {
  // Gives the page time to load its content; the shorter wait below is for the new size and
  // colours to settle.
  await page.waitForTimeout(1500)
  for (const { theme, width } of looks) {
    await page.setViewportSize({ width, height })
    await page.emulateMedia({ colorScheme: theme })
    await page.waitForTimeout(300)
    // The name must stay the same as in `composeSheet`, for example `Today, full, light,
    // 1440.png`.
    await page.screenshot({ path: join(folder, `${name}, ${state}, ${theme}, ${width}.png`) })
  }
}

async function composeSheet() {
  // Three states with four looks each make twelve columns, ordered by state and then by look.
  const columns = states.flatMap((state) =>
    looks.map(({ theme, width }) => ({ width, title: `${state}, ${theme}, ${width}` })),
  )
  const head = columns.map(({ title }) => `<th>${title}`)
  const rows = [...Object.keys(pages), openDocument].map((name) => {
    // A picture 1440 wide is shown at 604.8 pixels, one of 900 at 378. The source is relative, as
    // the sheet lies in the same folder, and the empty `alt` keeps a missing picture from showing
    // as broken.
    const pictures = columns.map(
      ({ title, width }) => `<td><img alt="" src="${name}, ${title}.png" width="${width * scale}">`,
    )
    // The closing tags of cells and rows may be left out in HTML.
    return `<tr><th>${name}${pictures.join('')}`
  })
  const style = 'body { margin: 8px; font: 600 20px sans-serif } img { display: block }'
  const table = `<table><tr><th>${head.join('')}${rows.join('')}</table>`
  const file = join(folder, 'pages.html')
  writeFileSync(file, `<!doctype html><meta charset="utf-8"><style>${style}</style>${table}`)

  const browser = await chromium.launch({ executablePath: findBrowser()! })
  const page = await browser.newPage()
  await page.goto(pathToFileURL(file).href)
  const [width, height] = await page.evaluate(() => {
    const { scrollWidth, scrollHeight } = document.documentElement
    return [scrollWidth, scrollHeight] as const
  })
  // The capture covers only the viewport, so that first grows to the measured size of the whole
  // table.
  await page.setViewportSize({ width, height })
  // Playwright's own `screenshot`, used above, writes PNG or JPEG; WebP is had by asking the
  // browser directly.
  const session = await page.context().newCDPSession(page)
  const { data } = await session.send('Page.captureScreenshot', { format: 'webp', quality: 65 })
  writeFileSync(join(folder, 'pages.webp'), Buffer.from(data, 'base64'))
  await browser.close()
}
