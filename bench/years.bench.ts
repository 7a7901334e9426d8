import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { RoutineId } from '../src/shared/records/routines.ts'
import { StandInAgents } from '../test/agents/StandInAgents.ts'
import { changeMailbox } from '../test/agents/sources/mailbox.ts'
import { tellStory } from '../test/agents/story/story.ts'
import { findProcesses } from '../test/support/findProcesses.ts'
import { startWindow } from '../test/support/startWindow.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { chooseWorkspace, makeYear, makeYears } from './makeYears.ts'
import { megabytes, megabytesTogether } from './megabytes.ts'
import { medianTimes, middle, report } from './report.ts'
import {
  buildMeasuredStart,
  firstStartMs,
  startAsUser,
  startBareBrowser,
  startProgram,
  stop,
} from './starts.ts'

// What a busy user has after years of use, all at once. YEARS names a folder in which it is kept for
// the next time.
const folder = process.env.YEARS ?? mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// A folder named by YEARS is kept; a temporary one goes at the exit, with retries for files that
// are still in use.
if (!process.env.YEARS)
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
const years = join(folder, 'years')
const documents = join(folder, 'documents')
const beginning = join(folder, 'beginning')
process.setMaxListeners(30)
const hourly = ['email-triage', 'calendar-refresh'] as const
const agents = await StandInAgents.start(tellStory({ threadsADay: 3 }))
process.on('exit', () => rmSync(agents.folder, { recursive: true, force: true }))
/** With how long the main process was held up, and when. */
const pauses = join(agents.folder, 'pauses')

// The years folder alone decides this. After a change to prepare, a kept folder has to be deleted
// before the change shows.
if (!existsSync(years)) await prepare()
await measureStart()
await measureHours()
await measureWork()
await measureRest()
await agents.close()

async function prepare() {
  await makeYears(years)
  await makeWorkspace(join(beginning, 'Work'), 100)
  // Tested on each path while copying: a folder that is refused is left out with all it holds. The
  // dot after Work stands for the path separator.
  const isOfMemory = (path: string) => !/Work.(Library|\.tav.library)/.test(path)
  cpSync(join(years, 'Work'), join(documents, 'Work'), { recursive: true, filter: isOfMemory })
  for (const home of [documents, beginning]) await chooseWorkspace(home)
  // Documents of other programs get their ids, and the accounts theirs.
  for (const home of [documents, beginning, years]) {
    // The accounts can only be asked for while the application runs, but makeYear writes after
    // quit. That is why years is opened here first and once more in the next loop.
    const { invoke, quit } = await open(home)
    await invoke('connectors.catalog', { refresh: true })
    const { accounts: mail } = await invoke('email.triage.get', {})
    const { accounts: calendars } = await invoke('calendar.get', thisWeek())
    await wait(20_000)
    await quit()
    if (home === years) await makeYear(years, { mail, calendars })
  }
  // What nobody has read yet is read now, and the rest is known to the next start.
  for (const home of [beginning, years]) {
    const { invoke, quit } = await open(home)
    await wait(10_000)
    for (const routineId of hourly) await run(invoke, routineId)
    await wait(20_000)
    await quit()
  }
}

async function measureStart() {
  const program = await buildMeasuredStart()
  const openDay = async () => {
    const child = await startProgram(program, years, 'day', agents)
    return () => stop(child)
  }
  const openDocuments = async () => {
    const child = await startProgram(program, documents, 'documents', agents)
    return () => stop(child)
  }
  // One start of each home goes unmeasured, so the work of a first start stays out of the medians.
  for (const start of [openDay, openDocuments]) {
    const end = await start()
    await wait(firstStartMs)
    await end()
  }
  const [day, overview] = await medianTimes(7, openDay, openDocuments)
  report(
    'Start until Today is on the screen, against the overview of the same documents alone',
    day,
    overview,
    1.15,
  )
}

/** Three hours of work, and what they leave on the disk. */
async function measureHours() {
  const grown: number[] = []
  for (const home of [years, beginning]) {
    // Taken while the application is closed, as is the size after quit, so the difference holds
    // what the three hours left behind.
    const before = sizeOf(home)
    const { invoke, quit } = await open(home)
    await wait(10_000)
    for (let hour = 0; hour < 3; hour++) {
      receiveMail(5)
      for (const routineId of hourly) await run(invoke, routineId)
      const list = await invoke('memory.list', {})
      const { id } = list.find(({ kind }) => kind === 'project')!
      // Read anew in each hour, so that the patch names the revision its text was made from. The
      // document gains one line each time.
      const { markdown, revision } = await invoke('memory.read', { documentId: id })
      const change = { documentId: id, expectedRevision: revision, markdown: `${markdown}\nMore.` }
      await invoke('memory.patch', change)
    }
    await quit()
    grown.push((sizeOf(home) - before) / 1e6)
  }
  // In the order of the loop above: years first, then beginning.
  const [after, first] = grown as [number, number]
  report('What three hours add on the disk, against the first ones', after, first, 1.5, 'MB')
}

/** The user types, scrolls and asks while the hourly routines run. */
async function measureWork() {
  const { page, invoke, quit } = await open(years)
  await wait(20_000)
  // Set after the 20 seconds of waiting, so that pauses of the start don't count.
  const begun = Date.now()
  // This runs inside the page and can't reach variables out here, so the list is hung on window
  // for the later evaluate. Browsers report tasks as long from 50 ms on; an empty list means that
  // none was noted.
  await page.evaluate(() => {
    const tasks: number[] = []
    const note = (list: PerformanceObserverEntryList) => {
      tasks.push(...list.getEntries().map(({ duration }) => duration))
    }
    new PerformanceObserver(note).observe({ type: 'longtask' })
    Object.assign(window, { tasks })
  })
  for (const routineId of hourly) {
    receiveMail(20)
    // An object that the ending routine changes while the loop runs. It is looked at once a round,
    // so the user acts at least once and finishes the round in which the routine ends.
    const running = { isOver: false }
    const ended = run(invoke, routineId).finally(() => Object.assign(running, { isOver: true }))
    while (!running.isOver) {
      await page.getByRole('link', { name: 'Today', exact: true }).click()
      await page.mouse.move(700, 500)
      // Five turns down by 200 and five up again, which together come to 0.
      for (let turn = 0; turn < 10; turn++) await page.mouse.wheel(0, turn < 5 ? 200 : -200)
      await page.keyboard.press('Control+j')
      await page.keyboard.type('What did I promise Ben?', { delay: 30 })
      await page.keyboard.press('Enter')
      await wait(500)
    }
    await ended
  }
  // Must come before quit, for the list lives in the page.
  const tasks = await page.evaluate(() => (window as unknown as { tasks: number[] }).tasks)
  await quit()
  // Each line holds a time and a length. The file also has pauses from earlier openings, which the
  // comparison with begun drops; it drops an empty line too, which becomes the number 0.
  const own = (existsSync(pauses) ? readFileSync(pauses, 'utf8') : '')
    .split('\n')
    .map((line) => line.split(' ').map(Number))
    .filter(([at]) => at! > begun)
    .map(([, length]) => length!)
  const name = 'while the user works and the hourly routines run, against 100 ms'
  // The 0 stands in when no pause was noted: without it, Math.max of nothing would be -Infinity.
  report(`The longest pause of the main process ${name}`, Math.max(0, ...own), 100, 1)
  report(`The longest pause of the window ${name}`, Math.max(0, ...tasks), 100, 1)
}

async function measureRest() {
  // Without the tests' own connection to the page, for which the browser keeps much.
  const program = await buildMeasuredStart()
  // As on most days: only the first start after an update reads all documents anew.
  const first = await startProgram(program, years, 'day', agents)
  await wait(100_000)
  await stop(first)
  const application = await startProgram(program, years, 'day', agents)
  // Until the search index is built and the last garbage of the start has been collected.
  await wait(100_000)
  const minutes: { time: number; size: number }[] = []
  for (let minute = 0; minute < 3; minute++) {
    const before = processorTimes()
    await wait(60_000)
    const times = processorTimes()
    // The counters run from the start of each process, so only the difference belongs to this
    // minute. A process that went from 1,200 to 1,500 ms adds 300, and one that is new with 90 ms
    // adds 90, together 390.
    const used = [...times].map(([id, time]) => time - (before.get(id) ?? 0))
    minutes.push({ time: sum(used), size: megabytesTogether([...times.keys()]) })
    for (const [id] of times) console.log(`  ${nameOf(id)}: ${megabytes(id).toFixed(0)} MB`)
  }
  await stop(application)
  const bare = await startBareBrowser(folder)
  await wait(5000)
  const bareSize = megabytesTogether(findProcesses(join(folder, 'bare')))
  await stop(bare.process)
  // Mail and calendar are read every few minutes, and whoever reads them isn't at rest.
  const size = middle(minutes.map((minute) => minute.size))
  const time = middle(minutes.map((minute) => minute.time))
  report('Memory at rest, against an empty window', size, bareSize, 2, 'MB')
  // A minute has 60,000 ms, and 1 % of that is 600.
  report('Processor time in a minute at rest, against 1 % of a core', time, 600, 1)
}

async function open(home: string) {
  // An absolute path, because the application may run in another folder. The benchmark itself must
  // be started from the project's folder.
  const watched = `--require=${join(process.cwd(), 'bench/programs/notePauses.cjs')}`
  const environment = { ...agents.environment, NODE_OPTIONS: watched, PAUSES: pauses }
  const { claude, codex } = agents
  const chosen = { claude, codex, environment }
  const window = await startWindow(home, { isTrial: true, agents: chosen })
  // A fixed size keeps the point at 700, 500, where measureWork scrolls, inside the window.
  await window.page.setViewportSize({ width: 1440, height: 900 })
  await window.page.locator('[data-panel]').first().waitFor()
  return window
}

async function run(
  invoke: Awaited<ReturnType<typeof startWindow>>['invoke'],
  routineId: RoutineId,
) {
  // Starts the routine and asks every 200 ms until the occurrence has an end. An occurrence that
  // isn't there yet counts as running, and how it ended isn't looked at.
  const { occurrenceId } = await invoke('routines.runNow', { routineId })
  for (;;) {
    await wait(200)
    const occurrence = await invoke('routines.occurrence', { occurrenceId })
    if (occurrence?.completedAt) return
  }
}

function receiveMail(count: number) {
  const box = { service: 'gmail', address: 'anna.berg@birkholm.example' } as const
  changeMailbox(agents.world, box, (messages) => {
    const at = new Date().toISOString()
    for (let index = 0; index < count; index++) {
      // The length grows with each push, so subjects differ: in a box of 12 messages, the next are
      // Offer 12 and Offer 13.
      const subject = `Offer ${messages.length}`
      messages.push({ at, from: 'Ben <ben@ortiz.example>', subject, text: 'Is it fine?' })
    }
  })
}

function thisWeek() {
  // Days are those of UTC, cut from the ISO text as year, month and day.
  const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10)
  return { from: day(0), to: day(7) }
}

/** Without the browser's own files, and those with which databases write: they don't add up. */
function sizeOf(home: string) {
  const sizes = ['Work', 'data'].flatMap((part) =>
    readdirSync(join(home, part), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !/-(wal|shm)$/.test(entry.name))
      .filter(({ parentPath }) => !parentPath.includes('/data/browser'))
      .map(({ parentPath, name }) => statSync(join(parentPath, name)).size),
  )
  return sum(sizes)
}

function sum(values: number[]) {
  return values.reduce((total, value) => total + value, 0)
}

function nameOf(id: number) {
  const command = readFileSync(`/proc/${id}/cmdline`, 'latin1')
  // The browser's helper processes carry their kind as --type; without one, kind stays undefined
  // and the last line tells the main process from the browser.
  const [, kind] = /--type=([\w-]+)/.exec(command) ?? []
  if (command.startsWith('Tavrin')) return command.replaceAll('\0', '').trim()
  return kind ?? (command.includes(startAsUser) ? 'main process' : 'browser')
}

/** Of each process, in milliseconds. */
function processorTimes() {
  const times = findProcesses(years).map((id) => {
    // The second field is the program's name in parentheses and may hold spaces, so counting
    // begins behind it. Index 0 is then the third field, and 11 and 12 are the 14th and 15th. With
    // 25 and 5 ticks, the result is 300 ms.
    const fields = readFileSync(`/proc/${id}/stat`, 'latin1').split(') ')[1]!.split(' ')
    // User and system time, in the hundredths of a second that Linux counts in.
    return [id, (Number(fields[11]) + Number(fields[12])) * 10] as const
  })
  return new Map(times)
}
