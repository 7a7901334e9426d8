/*
 * Drives the whole application through its window for a story of several days, with scripted
 * agents in place of real models. `beginDay` starts the agents and a computer and returns the
 * steps that a test takes in turn, beginning with `setUp`. The steps share `computer`, `page` and
 * `timezone`, which some of them replace, so they must run one after the other. Steps that move
 * the clock first wait until routines are finished. The functions at the end are what the agents
 * answer when a prompt asks for the promise or for a judgment of documents.
 */
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { Temporal } from 'temporal-polyfill'
import { expect } from 'vitest'
import type { LibraryPage } from '../../src/shared/records/library.ts'
import type { RoutineOccurrence } from '../../src/shared/records/routineOccurrence.ts'
import type { RoutineId } from '../../src/shared/records/routines.ts'
import type { Model } from '../agents/model/Model.ts'
import { load } from '../agents/model/steps.ts'
import { changeMailbox } from '../agents/sources/mailbox.ts'
import { startAgents } from '../agents/startAgents.ts'
import { notes } from '../agents/story/notes.ts'
import { oldPromise } from '../agents/story/oldPromise.ts'
import { ben } from '../agents/story/people.ts'
import { tellStory } from '../agents/story/story.ts'
import { asksForReview, judgeDocuments, setFields } from './judgeDocuments.ts'
import { openMyDay } from './openMyDay.ts'
import { pressInDialog } from './pressInDialog.ts'
import { startComputer } from './startComputer.ts'
import { writeAll } from './writeAll.ts'

const mailbox = { service: 'gmail', address: 'anna.berg@birkholm.example' } as const

/** What a night brings. */
const nightly: RoutineId[] = [
  'daily-briefing',
  'email-triage',
  'memory-tidy-daily',
  'task-capture',
  'working-picture',
]

/** Only something that hangs takes so long, even on a busy machine. */
const longestNightMs = 400_000

/**
 * One occurrence can stand for several routines, so the ids are flattened into one list.
 */
const idsOf = (runs: RoutineOccurrence[]) => runs.flatMap(({ routineIds }) => routineIds)

/** In 2030, so that each run of the test has the same week. */
const dates = { Thursday: '2030-05-09', Friday: '2030-05-10', Sunday: '2030-05-12' }
type Time = `${keyof typeof dates} ${number}:${number}`

/**
 * Reads a day and hour as local time in the given zone: 'Thursday 19:00' in Europe/Berlin is
 * 2030-05-09T19:00 at +02:00, thus 17:00 UTC.
 */
function timeOf(time: Time, timezone: string) {
  const [day, hour] = time.split(' ') as [keyof typeof dates, string]
  const local = Temporal.PlainDateTime.from(`${dates[day]}T${hour}`)
  return new Date(local.toZonedDateTime(timezone).epochMilliseconds)
}

/** Anna Berg has a new laptop with the application, and does all in its window. */
export async function beginDay(provider: 'Claude' | 'ChatGPT') {
  const agents = await startAgents(tellStory({ threadsADay: 1, odd: [oldPromise.mail] }))
  agents.when('What did I promise Ben?', (model) => findPromise(model))
  agents.when(asksForReview, askAboutShowroom)
  let timezone = 'Europe/Berlin'
  let computer = await startComputer(agents, timeOf('Thursday 19:00', timezone), timezone)
  // The helpers below look up `page` and `computer` when they are called, not when they are made.
  // That is why they go on working after `takeNewComputer` has assigned new ones.
  let { page } = computer

  // `exact` matters for strings only, where 'Save' must not match 'Save and leave'; a regular
  // expression matches by its own rules.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const panel = (name: string) => page.getByRole('region', { name, exact: true })
  const goTo = async (place: string) => {
    const tab = page.getByRole('tab', { name: place })
    // A page may lead there, too; the window's own links come first.
    await page.getByRole('link', { name: place, exact: true }).or(tab).first().click()
  }
  // The same text may also stand in hidden parts of the page, and waiting on several matches would
  // fail, so the first visible one is taken.
  const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor()
  const introduce = async () => {
    await page.getByLabel('Your name').fill('Anna Berg')
    await page.getByRole('checkbox').check()
    await button('Continue').click()
    await page.getByRole('heading', { name: /^Connect your/ }).waitFor()
  }
  const chooseFolder = async (name: string) => {
    await pressInDialog(page, 'option', name)
    await pressInDialog(page, 'button', 'Choose folder')
  }
  // Asks every 200 ms until the list is empty. A list of the ids still left, rather than a
  // boolean, makes a timeout name the routines that hung.
  const untilNone = (look: () => Promise<RoutineId[]>) =>
    expect.poll(look, { interval: 200, timeout: longestNightMs }).toEqual([])
  /** Whatever runs while the clock leaps would have no time left. */
  const finishRoutines = () =>
    untilNone(async () => {
      // Only queued entries that could start at once count. One that waits for another reason is
      // left out, or this could wait for something that the standing clock never brings.
      const { running, queued } = await computer.invoke('routines.queue', {})
      const ready = queued.filter(({ waitingReason }) => waitingReason === 'queued')
      return idsOf([...running, ...ready.map(({ occurrence }) => occurrence)])
    })
  const openBackups = async () => {
    await goTo('Settings')
    await page.locator('summary', { hasText: 'Data & backup' }).click()
  }

  return {
    sees,
    goTo,

    /** With the notes and papers that she has. */
    async setUp() {
      const documents = join(computer.home, 'Documents')
      await writeAll(join(documents, 'Papers'), oldPromise.papers)
      await introduce()
      await writeAll(join(documents, 'Tavrin/vault'), { ...notes(), ...oldPromise.notes })
      await page.getByRole('combobox', { name: 'AI provider' }).click()
      await page.getByRole('option', { name: provider }).click()
      await sees(`${provider} connected`)
      await sees(`Unassigned · ${provider}`)
      await button('Add files or folders').click()
      await page.getByRole('menuitem', { name: 'Choose folders' }).click()
      await chooseFolder('Papers')
      // Shows that the folder was taken before the setup goes on.
      await sees('1 selected source')
      await button('Get started').click()
      await page.getByRole('heading', { name: 'Here’s what I found' }).waitFor()
      await openMyDay(page)
    },

    /** An hour before she comes back, the application has done what is due. */
    async sleepUntil(time: Time, due = nightly) {
      const { clock, invoke, setInUse } = computer
      const back = timeOf(time, timezone)
      // 3,600,000 ms is one hour: for a return at 'Friday 08:00' the night's work runs with the
      // clock at 07:00.
      const night = new Date(back.getTime() - 3_600_000)
      // The order matters: earlier routines end before the clock leaps, and the new message is in
      // the mailbox before the leap makes routines due, so that the night's triage can find it.
      await finishRoutines()
      await setInUse(false)
      // Somebody is up before her.
      changeMailbox(agents.world, mailbox, (messages) =>
        messages.push({
          at: night.toISOString(),
          from: ben,
          subject: 'Re: Odense hall',
          unread: true,
          text: 'Anna, the engineers ask me again. Could you confirm the two floors? Ben',
        }),
      )
      await clock.set(night)
      // Lists what is still missing: due routines without a completed result since `night`, and
      // whatever is running or queued for any reason. With `email-triage` completed at 07:05 its
      // id drops out, while a result from the evening before doesn't count. A due routine that
      // only failed stays in the list until the timeout.
      await untilNone(async () => {
        const [{ latestResults }, { running, queued }] = await Promise.all([
          invoke('routines.overview', {}),
          invoke('routines.queue', {}),
        ])
        const done = latestResults
          .filter(({ completedAt }) => completedAt && Date.parse(completedAt) >= night.getTime())
          .flatMap(({ routineIds, state }) => (state === 'completed' ? routineIds : []))
        const left = idsOf([...running, ...queued.map(({ occurrence }) => occurrence)])
        return [...due.filter((id) => !done.includes(id)), ...left]
      })
      // Only now, with nothing left to do, does the clock go on by the last hour, and she is back
      // at the computer.
      await clock.set(back)
      await setInUse(true)
    },

    /** The laptop was closed meanwhile, and nothing has happened. */
    async wakeUp(time: Time, place: string) {
      // Set before `timeOf` is called, so that the time is read in the new place. Later nights and
      // a new computer keep this zone.
      timezone = place
      await finishRoutines()
      await computer.clock.set(timeOf(time, timezone), timezone)
    },

    press: (name: string) => page.getByRole('button', { name }).first().click(),

    async ask(question: string) {
      await page.getByRole('button', { name: 'Ask Tavrin' }).click()
      await page.getByPlaceholder('Ask Tavrin anything').fill(question)
      await page.keyboard.press('Enter')
    },

    /** What an answer names. */
    async openDocument(name: string) {
      // Looks only in the conversation's log, since the same name may stand elsewhere in the
      // window.
      await page.getByRole('log').getByText(name).click()
      await page.getByRole('img', { name: 'Page 1 of 1' }).waitFor()
    },

    async draftReply(to: RegExp) {
      await panel('Email').getByRole('button', { name: to }).click()
      await button('Prepare reply').click()
      // The text is read only after the draft is reported as saved, and before Escape leaves it.
      await sees('Saved locally')
      const reply = await page.getByRole('textbox', { name: 'Reply text' }).inputValue()
      await page.keyboard.press('Escape')
      return reply
    },

    /** First it is only a suggestion. */
    async doTask(text: string) {
      await button(`Add ${text}`).click()
      // The list stands still under the pointer.
      await page.mouse.move(700, 10)
      await button(`Complete ${text}`).click()
      // The button to reopen the task appears once its completion has arrived in the page.
      await button(`Reopen ${text}`).waitFor()
    },

    async editPriority(text: string) {
      await goTo('Memory')
      await goTo('Priorities')
      const saved = page.getByRole('heading', { name: text })
      const refused = page.getByText('Your priorities changed.')
      // A routine may have prepared others meanwhile: then she looks at those first.
      for (;;) {
        await button('Edit priorities').click()
        await page.getByRole('textbox', { name: 'Priority 1' }).fill(text)
        await button('Save priorities').click()
        // Saving ends in one of two ways: the new priority appears as a heading, or the page says
        // that the priorities changed meanwhile. Waiting for either avoids a timeout on the one
        // that doesn't come.
        await saved.or(refused).waitFor()
        if (await saved.isVisible()) return
        // Leaves the outdated edit, so that the next round opens the editor on the current
        // priorities. The loop ends with a saved text, or when one of the waits fails.
        await button('Cancel edit').click()
      }
    },

    /** Only a full backup comes along. */
    async takeNewComputer() {
      await openBackups()
      await button('Create full backup').click()
      await pressInDialog(page, 'button', 'Save')
      await sees('Full backup completed')
      // Taken from the old computer before `computer` is replaced: its home is still needed as the
      // source of the backup, and its clock gives the new one its start.
      const { home, clock, quit } = computer
      await quit()
      // The folder's name carries the date of the backup, so this step works only while the clock
      // shows that Sunday.
      const backup = `Tavrin Backup ${dates.Sunday}`
      computer = await startComputer(agents, clock.now(), timezone)
      // Without this the helpers would go on using the window of the computer that was quit.
      page = computer.page
      // The copy stands for carrying the backup over by hand; it must be there before the dialog
      // below looks for the folder.
      await cp(join(home, 'Documents', backup), join(computer.home, 'Documents', backup), {
        recursive: true,
      })
      await introduce()
      await button('Save and leave').click()
      await openBackups()
      await button('Restore backup').click()
      await chooseFolder(backup)
      await pressInDialog(page, 'button', 'Save')
      await button('Open restored workspace').click()
      // The restored workspace is open once this button has gone; a test may go on only then.
      await button('Open restored workspace').waitFor({ state: 'hidden' })
    },
  }
}

/** Looks in the mail, the notes and the papers, and says what it has read there. */
async function findPromise(model: Model) {
  // The same words go to all three sources, so the answer shows which of them the application
  // could reach.
  const words = 'ground survey'
  // As JSON text the mail can be searched with one expression, whatever shape the provider's tool
  // returns.
  const mail = JSON.stringify(await findMail(model, words))
  const found = await model.use<{ preview: string }[]>('memory_search', { text: words })
  const { items } = await model.use<LibraryPage>('library_search', { text: words })
  // Makes a link that the window can open, such as `[[library:42|Survey.pdf]]` for item 42.
  const papers = items.map(({ itemId, displayName }) => `[[library:${itemId}|${displayName}]]`)
  return [
    /I will bring [^.]*\./.exec(mail),
    ...found.map(({ preview }) => preview),
    ...papers,
  ].join('\n\n')
}

/**
 * Each provider reaches mail by its own tools. For Claude the tool is loaded first and one search
 * is enough; otherwise a search yields `message_ids`, and that result is passed on unchanged as
 * the input of the call that reads the messages.
 */
async function findMail(model: Model, words: string) {
  if (model.agent === 'claude') {
    const tool = 'mcp__claude_ai_Gmail__search_threads'
    await load(model, tool)
    return model.use(tool, { query: words })
  }
  const call = (toolName: string, input: object) =>
    model.use<{ message_ids: string[] }>('connector_tool_call', { toolName, input })
  const found = await call('mcp__codex_gmail__search_email_ids', { query: words })
  return call('mcp__codex_gmail__batch_read_email', found)
}

/** Anna's notes say that its lease was cancelled, and call the project active. */
function askAboutShowroom({ prompt }: Pick<Model, 'prompt'>) {
  // Only this one document gets a judgment: a question to her, with closing the project as the
  // proposed operation. For others the callback returns undefined.
  return judgeDocuments(prompt, (document) =>
    document.title === 'Showroom in Malmö'
      ? {
          judgment: 'unresolved',
          recommendation: 'The lease was cancelled. Is this project over?',
          operations: [setFields(document, { status: 'closed' })],
        }
      : undefined,
  )
}
