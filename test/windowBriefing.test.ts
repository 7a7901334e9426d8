/*
 * Drives the briefing view through its page, while an answer table stands in for the services
 * behind it. openBriefing lets a test replace answers before the window opens. The replaced
 * answers read variables of the test, so giving a run another state alters what the next request
 * gets, and table.send tells the page something it did not ask for. One test follows a run from
 * the request to the finished briefing; the other reads a briefing by keyboard, with a source that
 * fails once and a calendar that wasn't read.
 */
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { at } from './support/day/facts.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { makeOccurrence } from './support/routineRuns.ts'

async function openBriefing(change: (table: AnswerTable) => void = () => {}) {
  const table = new AnswerTable(dayAnswers())
  change(table)
  const window = await openWorkspaceWindow(await makeHome(), { table })
  const { page } = window
  await page.getByRole('tab', { name: 'Briefing' }).click()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  return { ...window, table, button }
}

type DayAnswer = (request: { localDate: string }) => object

test('a briefing is asked for once, followed, and there when its run has ended', async () => {
  const asked: unknown[] = []
  let isFollowed = false
  let run = makeOccurrence({ occurrenceId: 'own', routineIds: ['daily-briefing'], state: 'queued' })
  const { page, table, button } = await openBriefing(({ answers }) => {
    // Taken out before the replacement goes in, which would otherwise call itself.
    const prepared = answers['briefing.get'] as DayAnswer
    const missing = {
      snapshot: null,
      freshness: 'missing',
      message: null,
      latestRoutineState: null,
      latestRoutineOccurrenceId: null,
    }
    // Until the run is completed, the missing fields are spread over today's prepared answer. For
    // another day, or afterwards, the condition yields false, and spreading false adds nothing.
    answers['briefing.get'] = (request) =>
      ({
        ...prepared(request),
        ...(run.state !== 'completed' && request.localDate === at('today') && missing),
      }) as never
    answers['routines.runNow'] = (request) => {
      asked.push(request)
      return run
    }
    answers['routines.occurrence'] = () => {
      isFollowed = true
      return run
    }
  })
  await page.getByRole('heading', { name: 'No briefing yet.' }).waitFor()
  await button(`Next briefing: ${weekday(1)}, 1 meeting`).waitFor()
  await button('Prepare briefing').dblclick()
  await button('Preparing…').waitFor()
  // What is told before the page knows its run is about somebody else's.
  await expect.poll(() => isFollowed).toBe(true)

  const progress = { currentStep: 'Reading mail', total: 3, checkpointAt: new Date().toISOString() }
  const tell = (occurrenceId: string, message: string, phase: 'reviewing' | 'completed') =>
    table.send('routines.progress', {
      ...progress,
      occurrenceId,
      message,
      phase,
      completed: 1,
      routineIds: ['daily-briefing'],
    })
  // What is told before the page knows its run is passed over, as the next news comes soon.
  const isTold = () => {
    // Somebody else's news comes last on purpose: a page that took it would show that message and
    // lose the awaited one. Each poll sends both again, as isVisible looks once and doesn't wait.
    tell('own', '4 of 9 read', 'reviewing')
    tell('another', 'of somebody else', 'reviewing')
    return page.getByText('Reading mail · 4 of 9 read').isVisible()
  }
  await expect.poll(isTold).toBe(true)
  // The state changes before the news goes out, since a page that reads the briefing on hearing it
  // would otherwise still get the missing one.
  run = { ...run, state: 'completed' }
  tell('own', 'done', 'completed')
  await page.getByRole('heading', { name: '2 external meetings' }).waitFor()
  // Compares the whole list, so a second request from the double click would fail here. It has to
  // stand before the rebuild, which adds one.
  expect(asked).toEqual([{ routineId: 'daily-briefing', targetIds: [] }])

  await button('Briefing options').click()
  await button('Rebuild all meetings').click()
  const again = { routineId: 'daily-briefing', targetIds: [at('today')], rebuild: true }
  await expect.poll(() => asked.at(-1)).toEqual(again)
})

test('the briefing is read by keyboard, with its sources, and tells what it doesn’t know', async () => {
  let failures = 1
  const viewed: unknown[] = []
  const { page, button } = await openBriefing(({ answers }) => {
    const [day, evidence] = [answers['briefing.get'], answers['briefing.evidence']] as DayAnswer[]
    answers['briefing.get'] = (request) => {
      const answer = day!(request) as {
        snapshot: { coverage: object; evidence: { label: string }[] }
      }
      const { snapshot } = answer
      const missingSources = ['Outlook Calendar could not be read.']
      const coverage = { ...snapshot?.coverage, missingSources }
      const evidence = snapshot?.evidence.map((one) => ({ ...one, label: one.label + longSubject }))
      return { ...answer, snapshot: snapshot && { ...snapshot, coverage, evidence } } as never
    }
    answers['briefing.evidence'] = (request) => {
      // The first request finds 1 and fails, leaving 0; the next one finds 0 and gets the
      // evidence.
      if (failures-- > 0) throw new ProductError('not-found', 'It is gone.')
      return evidence!(request as never) as never
    }
    answers['briefing.viewed'] = (request) => {
      viewed.push(request)
      return { recorded: true }
    }
  })
  await page.getByText('the offer covers 6. [¹] [²]').waitFor()
  await expect.poll(() => viewed).toHaveLength(1)
  const place = (await page.getByRole('tabpanel', { name: 'Call with Clara' }).boundingBox())!
  // The labels are 185 characters longer than prepared, which must not push the right edge of the
  // panel to 1440 or beyond.
  expect(place.x + place.width).toBeLessThan(1440)
  const source = page.getByRole('group').filter({ hasText: '01 Clara Lindqvist' })
  await source.locator('summary').press('Enter')
  await source.getByText('Source unavailable.').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  // Opening the source a second time has to ask for its evidence again, as the first request
  // brought none.
  for (const _ of ['close', 'open']) await source.locator('summary').press('Enter')
  await source.getByText('6 million over 15 years').waitFor()

  await page.getByRole('tab', { name: 'Call with Clara' }).press('ArrowDown')
  await page.getByRole('tabpanel', { name: 'Visit from Hotel Astoria' }).waitFor()
  // Another view, and back: the same meeting.
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await page.getByRole('tab', { name: 'Briefing' }).click()
  await page.getByRole('tabpanel', { name: 'Visit from Hotel Astoria' }).waitFor()

  // Nobody claims that a day is free whose calendar wasn't read.
  for (const _ of [1, 2]) await button('Next day').click()
  await page.getByText('Outlook Calendar could not be read.').waitFor()
  // count looks once, so it means something only after the wait above has shown that the day is
  // there.
  expect(await page.getByText('No external meetings').count()).toBe(0)
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    expect(await findAccessProblems(page)).toEqual([])
  }
})

const longSubject = ' and all that was said about it since'.repeat(5)

/**
 * Noon in UTC, written in UTC, keeps the machine's own zone from moving the date: 2025-01-15 gives
 * Wednesday everywhere.
 */
const weekday = (days: number) =>
  new Date(`${at(`today+${days}`)}T12:00Z`).toLocaleDateString('en-US', {
    weekday: 'long',
    timeZone: 'UTC',
  })
