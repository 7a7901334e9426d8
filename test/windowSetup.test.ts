/*
 * Walks through the set-up of a workspace in two ways. The first test begins with an empty home
 * and scripted agents, goes by labels, roles and texts from the first form to the working day, and
 * does so for both providers. The second puts its own answers into an AnswerTable: one variable,
 * the journey, holds the state of the set-up, the replaced answers change it, and table.send tells
 * the page. An answer has to be in place before the reload, event or press that makes the page ask
 * for it.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { removeDashboardPanel } from '../src/shared/records/dashboardLayout.ts'
import type { SetupJourney } from '../src/shared/records/setupJourney.ts'
import type { WorkingPicture } from '../src/shared/records/workingPicture.ts'
import { startAgents } from './agents/startAgents.ts'
import { tellStory } from './agents/story/story.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openMyDay } from './support/openMyDay.ts'
import { openWindow, openWorkspaceWindow } from './support/openWindow.ts'

/**
 * Asks every 200 ms instead of at Vitest's default of 50; the time limit stays as configured.
 */
const patience = { interval: 200 }

test.each([
  { provider: 'Claude', agent: 'claude' },
  { provider: 'ChatGPT', agent: 'codex' },
] as const)(
  'who reads only the screen comes from an empty folder to a first day with $provider',
  async ({ provider, agent }) => {
    // The override follows the spread and therefore wins: Claude begins without an account, which
    // gives both rows a "Sign in needed" to wait for.
    const agents = await startAgents({ ...tellStory(), claude: { account: null } })
    const home = await makeHome()
    const { page, invoke } = await openWindow(home, { agents })
    // Without exact, a name also matches as part of a longer one and in any case of letters.
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    await page.getByLabel('Your name').fill('Anna Berg')
    await page.getByText('Workspace options').click()
    await page.getByLabel('Workspace folder').fill(join(home, 'Birkholm'))
    await page.getByRole('checkbox').check()
    await button('Continue').click()

    await page.getByRole('heading', { name: 'Connect your AI.' }).waitFor()
    await page.getByText('Sign in needed').waitFor()
    expect(await findAccessProblems(page)).toEqual([])
    if (agent === 'claude') {
      await button('Connect Claude').click()
      await button('Open sign-in page').waitFor()
      // The sign-in ends outside the page, once the page has offered its link. No press follows,
      // so the window has to notice the new account by itself.
      agents.signIn('claude')
    } else {
      await page.getByRole('combobox', { name: 'AI provider' }).click()
      await page.getByRole('option', { name: provider }).click()
    }
    await page.getByText(`${provider} connected`).waitFor()
    await page.getByText('2 accounts selected').waitFor()
    // The history options are opened before the check, so that it covers them too.
    await page.getByText('Review my recent history').click()
    await page.getByRole('combobox', { name: 'History to review' }).waitFor()
    expect(await findAccessProblems(page)).toEqual([])
    await button('Get started').click()

    const dialog = page.getByRole('dialog')
    await dialog.getByRole('heading', { name: 'Here’s what I found' }).waitFor()
    expect(await findAccessProblems(page)).toEqual([])
    const { priorities } = (await invoke('workingPicture.get', {}))!
    // A lower bound: with three priorities, three quotations or more will do. The count doesn't
    // wait, so the heading has to be there first.
    expect(await dialog.getByRole('blockquote').count()).toBeGreaterThanOrEqual(priorities.length)
    if (agent === 'claude') {
      // What the user corrects still counts as found.
      await dialog.getByRole('button', { name: 'Edit priorities' }).click()
      await dialog.getByLabel('Priority 1').fill('My own words')
      await dialog.getByRole('button', { name: 'Save priorities' }).click()
      await dialog.getByRole('heading', { name: 'My own words' }).waitFor()
    }
    await openMyDay(page)
    // This asks for the stored state, where the line before went by the page.
    expect(await invoke('setup.get', {})).toMatchObject({ lifecycle: 'completed' })
    await expect.poll(() => new URL(page.url()).search).toBe('')
  },
)

test('what fails on the way is told where the user looks, and nothing starts by itself', async () => {
  // The object taken out here is the table's own, so an assignment to it still takes effect after
  // the window has opened.
  const table = new AnswerTable(dayAnswers())
  const { answers } = table
  const agents = await startAgents(tellStory())
  const { page, invoke, reload } = await openWorkspaceWindow(await makeHome(), { table, agents })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const stored = await invoke('setup.get', {})
  // Built on the table's own answer, so that the fields the test doesn't touch stay valid; only
  // the dismissal is taken back.
  let journey: SetupJourney = { ...stored, dismissedAt: null }
  // Makes a new journey and returns it, so that a call can serve directly as an answer. The page
  // hears of it only through such an answer or an event.
  const change = (changes: Partial<SetupJourney>) => {
    journey = { ...journey, ...changes }
    return journey
  }
  const now = new Date().toISOString()
  // A function, because each change makes a new object: the value itself would stay at the first
  // one.
  answers['setup.get'] = () => journey
  answers['setup.dismiss'] = () => change({ dismissedAt: now })
  let starts = 0
  answers['setup.learning.start'] = () => {
    // Counted before it fails, so that refused starts count as well.
    starts++
    throw new ProductError('conflict', 'An account connection changed.')
  }
  // Nobody will ever say that the task of the first day is shown.
  const dashboard = removeDashboardPanel(await invoke('dashboard.get', {}), 'today-tasks')
  await invoke('dashboard.save', { dashboard })
  // The page has loaded with the earlier answers and has to ask again, for the open journey and
  // for the dashboard without the panel.
  await reload()
  await button('Get started').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('alert').getByText('An account connection changed.').waitFor()
  await dialog.getByRole('button', { name: 'Retry preparation' }).click()
  // One start comes from "Get started" and one from the retry.
  await expect.poll(() => starts).toBe(2)
  await dialog.getByRole('button', { name: 'Save and leave' }).click()
  await dialog.waitFor({ state: 'hidden' })
  await page.evaluate(() => history.back())
  await page.getByRole('heading', { name: 'Connect your work.' }).waitFor()
  await page.evaluate(() => history.forward())
  await page.getByRole('heading', { name: 'Today' }).waitFor()
  // Going back and forward has passed the set-up again. A third start here would be one that
  // nobody asked for.
  expect(starts).toBe(2)

  // All has been read, and nothing was found.
  const isEmpty = { status: 'empty' as const, references: [], problem: null }
  // Taking the dismissal back lets the dialog come up again after "Save and leave". The journey is
  // changed before the event goes out, so that the event and a later question give the same state.
  change({ lifecycle: 'active', initialAnchor: now, dismissedAt: null, taskPreparation: isEmpty })
  table.send('setup.changed', journey)
  await dialog.getByRole('heading', { name: 'Initial review' }).waitFor()
  await dialog.getByText('I need more information to identify useful priorities.').waitFor()
  // A count of nothing would also pass before the dialog is drawn, so it comes after the texts
  // that are awaited.
  expect(await dialog.getByText('let the review continue').count()).toBe(0)
  await dialog.getByRole('button', { name: 'Add information' }).click()
  await page.getByRole('heading', { name: 'Connect your work.' }).waitFor()
  await page.evaluate(() => history.back())

  // The priorities are there, and their tasks change while the day opens.
  const { revision, localDate } = (answers['workingPicture.get'] as () => WorkingPicture)()
  const task = (await invoke('obligations.today', {})).open[0]!
  // The same reference goes into the tasks, the preparation and the handoff, so that the three
  // agree on the id and the revision.
  const reference = { kind: 'task' as const, id: task.obligationId, revision: task.revision }
  answers['setup.tasks'] = [{ reference, text: task.text, sources: [] }]
  change({
    lifecycle: 'ready',
    initialAnchor: now,
    dismissedAt: null,
    firstResult: { kind: 'working-picture', noteId: 'priorities', localDate, revision },
    taskPreparation: { status: 'ready', references: [reference], problem: null },
  })
  let days = 0
  answers['setup.handoff'] = () => {
    // Each handoff gets a new token. The first press gets day-1, which is refused below; "Try
    // again" has to ask for another and gets day-2, which completes the set-up. Sending day-1
    // again would leave the dialog open.
    const token = `day-${++days}`
    return change({ handoff: { token, revision, localDate, taskReferences: [reference] } })
  }
  answers['setup.acknowledge'] = ({ token }) => {
    if (token === 'day-1') throw new ProductError('conflict', 'Open the saved working day first.')
    return change({ lifecycle: 'completed', dismissedAt: now, completedHandoffToken: token })
  }
  table.send('setup.changed', journey)
  await dialog.getByText('Ready in your Tasks card').waitFor()
  await dialog.getByRole('button', { name: 'Open my day' }).click()
  await dialog.getByRole('alert').getByText('Open the saved working day first.').waitFor()
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await dialog.waitFor({ state: 'hidden' })
  await expect.poll(() => new URL(page.url()).search, patience).toBe('')

  answers['setup.get'] = () => {
    throw new ProductError('runtime-unavailable', 'This part of the workspace is not ready.')
  }
  await reload()
  await page.getByRole('alert').getByText('This part of the workspace is not ready.').waitFor()
})
