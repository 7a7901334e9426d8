/*
 * Tests the priorities page, and the import of conversation history reached from it, against an
 * `AnswerTable` filled with a prepared day. `openPriorities` brings each test to the loaded page
 * and hands out the table along with the window. The tests then change the data behind the page,
 * by calling an answer themselves or by replacing it, and check what the page makes of it. Where
 * the page is told of a change by an event, the answers have to be changed before it is sent.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { RoutineOverview } from '../src/shared/records/routineOverview.ts'
import type { WorkingPicture } from '../src/shared/records/workingPicture.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { collectionAnswers, importSource, makeCollection } from './support/importCollections.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { makeOccurrence } from './support/routineRuns.ts'

async function openPriorities() {
  const table = new AnswerTable(dayAnswers())
  const window = await openWorkspaceWindow(await makeHome(), { table })
  const { page } = window
  await page.getByRole('link', { name: 'Memory', exact: true }).click()
  await page.getByRole('link', { name: 'Priorities' }).click()
  // Waiting for a priority of the prepared day makes sure that the data has arrived before a test
  // starts to edit or to replace answers.
  await page.getByRole('heading', { name: 'Decide on the Odense hall' }).waitFor()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  return { ...window, table, button }
}

test('an edit never overwrites newer priorities, and its words stay', async () => {
  const { page, table, button } = await openPriorities()
  const { answers } = table
  // Calling the answer directly changes the priorities behind the page, as if they had been added
  // elsewhere, without going through the window.
  const add = answers['workingPicture.addPriority'] as (priority: object) => WorkingPicture
  await button('Edit priorities').click()
  const title = page.getByRole('textbox', { name: 'Priority 1' })
  await title.fill('Decide on two floors')
  add({ title: 'Rest on Sunday', nextAction: 'Go sailing.' })
  const get = answers['workingPicture.get'] as () => WorkingPicture
  // Counts from here on, so a number above zero means that the page has read the priorities since
  // the new one was added. Without that, the test would cover just a page that knows nothing of
  // the change.
  let reads = 0
  answers['workingPicture.get'] = () => {
    reads++
    return get()
  }
  // The user looks something up, and goes on; by then the page knows the newer ones.
  await page.getByRole('link', { name: 'Browse' }).click()
  await page.getByRole('link', { name: 'Priorities' }).click()
  await expect.poll(() => reads).toBeGreaterThan(0)
  // The poll sees that a read was made, not that its result has arrived. Nothing visible tells
  // when it has, hence the short wait.
  await wait(100)
  await button('Save priorities').click()
  // Having seen the newer priorities doesn't entitle the page to save over them: what counts is
  // what the edit began from. The refusal must also leave the typed title in its field.
  await page.getByRole('alert').getByText('Your priorities changed.').waitFor()
  await expect.poll(() => title.inputValue()).toBe('Decide on two floors')

  await button('Cancel edit').click()
  await page.getByRole('heading', { name: 'Rest on Sunday' }).waitFor()
  await button('Edit priorities').press('Enter')
  await title.fill('Rest on both days')
  // Enter in the title field saves, so this second edit, begun from the newer priorities, is done
  // without the mouse.
  await title.press('Enter')
  await page.getByRole('heading', { name: 'Rest on both days' }).waitFor()
  expect(await findAccessProblems(page)).toEqual([])
})

test('a refresh is followed to its end, and then the new priorities are there', async () => {
  const { page, table, button } = await openPriorities()
  const { answers } = table
  const add = answers['workingPicture.addPriority'] as (priority: object) => WorkingPicture
  // The answers below read this variable when they are called, so assigning another run changes
  // the queue and the overview together. Queued, it stands under `queued`; running, under
  // `running`; completed, in neither, and its `completedAt` puts it among the latest results.
  let run = makeOccurrence({ routineIds: ['working-picture'], state: 'queued' })
  answers['workingPicture.refresh'] = () => run
  answers['routines.queue'] = () => ({
    running: run.state === 'running' ? [run] : [],
    queued: run.state === 'queued' ? [{ occurrence: run, waitingReason: 'paused' }] : [],
    checkedAt: new Date().toISOString(),
  })
  // The answer is kept before it is replaced. Looking it up in the table from within the new one
  // would make that call itself without end.
  const overview = answers['routines.overview'] as (request: object) => RoutineOverview
  answers['routines.overview'] = (request) => ({
    ...overview(request),
    latestResults: run.completedAt ? [run] : [],
  })
  await button('Refresh priorities').click()
  await page.getByText('Refresh queued. Routines are paused in Work.').waitFor()
  await button('Refresh queued…').waitFor()

  run = { ...run, state: 'running' }
  // Sends just the event. The state of the run is set before each call, so that whatever the page
  // asks for on hearing of it agrees with the phase.
  const tell = (phase: 'generating' | 'persisting' | 'completed') =>
    table.send('routines.progress', {
      occurrenceId: run.occurrenceId,
      routineIds: run.routineIds,
      phase,
      message: '',
      completed: 1,
      total: 2,
      currentStep: '',
    })
  tell('persisting')
  await page.getByText('Saving your priorities…').waitFor()

  run = { ...run, state: 'completed', completedAt: new Date().toISOString() }
  // The new priority is in place before `completed` is told. The other way round, the page could
  // fetch the old ones and have no reason to ask again.
  add({ title: 'Rest on Sunday', nextAction: 'Go sailing.' })
  tell('completed')
  await page.getByRole('heading', { name: 'Rest on Sunday' }).waitFor()
  await page.getByText('Up to date.').waitFor()
})

test('a collection that can’t be read doesn’t offer the conversations of the one before', async () => {
  const { page, table, button } = await openPriorities()
  const [garden, broken] = [makeCollection('Garden'), makeCollection('Broken')]
  // "Garden" can be read and is empty, while "Broken" throws. The answer can therefore name
  // `garden` as its container without looking at the id.
  Object.assign(table.answers, {
    ...collectionAnswers([garden, broken]),
    'runtime.conversationImports.list': ({ containerId }: { containerId: string }) => {
      if (containerId === 'Broken') throw new Error('It is damaged.')
      return { source: importSource, container: garden, items: [], total: 0, nextCursor: null }
    },
  })
  const choose = async (field: string, option: RegExp) => {
    await page.getByRole('combobox', { name: field }).click()
    await page.getByRole('option', { name: option }).click()
  }
  await button('Conversation history').click()
  await choose('Source', /Codex/)
  await choose('Collection', /Garden/)
  // The button has to be there for the first collection, or its absence at the end would say
  // nothing about the switch to the second. The alert is awaited before that count for the same
  // reason.
  await button('Add selected history').waitFor()
  await choose('Collection', /Broken/)
  const picker = page.getByRole('region', { name: 'Select conversation history' })
  await picker.getByRole('alert').waitFor()
  expect(await button('Add selected history').count()).toBe(0)
})
