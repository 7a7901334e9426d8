/*
 * Tests the day's page against an AnswerTable: quick ticking off, arranging the dashboard, a
 * change of date, a day that can't be read, and use by keyboard. openToday gives most of the tests
 * a window whose tasks have loaded, together with the table whose answers they replace while the
 * page runs. A replaced answer doesn't reach the page by itself: an event, a focus, a reload or a
 * press has to make it ask again.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ProductError } from '../src/shared/errors/ProductError.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { at } from './support/day/facts.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { makeNewTask } from './support/makeTasks.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

/**
 * A box at x 100 and y 40, 20 wide and 10 high, gives 110 and 45. The point is taken once and
 * doesn't follow the element. An element that isn't visible has no box, and the call fails.
 */
const centreOf = async (element: Locator) => {
  const { x, y, width, height } = (await element.boundingBox())!
  return { x: x + width / 2, y: y + height / 2 }
}

async function openToday(others: Partial<ReturnType<typeof dayAnswers>> = {}) {
  // The caller's answers come last and win, and they are there before the window opens, so the
  // first load gets them too.
  const table = new AnswerTable({ ...dayAnswers(), ...others })
  const window = await openWorkspaceWindow(await makeHome(), { table })
  const panel = (name: string) => window.page.getByRole('region', { name, exact: true })
  await panel('Tasks').getByRole('heading', { name: 'Past due' }).waitFor()
  return { ...window, table, panel }
}

test('whoever ticks off quickly hits what they mean, while some fail and others come', async () => {
  const { page, table, panel } = await openToday()
  const { answers } = table
  const create = answers['obligations.create'] as (task: object) => object
  // Taken out before the entry is replaced below; looked up later, the replacement would call
  // itself.
  const complete = answers['obligations.complete'] as (request: object) => object
  const add = (text: string) => create(makeNewTask({ text }))
  const texts = Array.from({ length: 7 }, (_, index) => `Errand ${index + 1}`)
  for (const text of texts.toReversed()) add(text)
  // Adding goes straight to the table, past the page, which learns of it through this event.
  const announce = () =>
    table.send('workspace.event', { type: 'changed', path: null, documentId: 'obligation-review' })
  announce()
  const tasks = panel('Tasks')
  const row = (text: string) => tasks.getByRole('listitem').filter({ hasText: text })
  await row('Errand 7').waitFor()

  const asked: string[] = []
  answers['obligations.complete'] = async (request) => {
    const task = await (answers['obligations.get'] as (request: object) => { text: string })(
      request,
    )
    asked.push(task.text)
    // An answer takes 150 ms and the next press comes after about 60, so the user is ahead of the
    // answers.
    await wait(150)
    if (task.text === 'Errand 3') throw new ProductError('conflict', 'It has changed.')
    return complete(request) as never
  }
  // All places are measured before the first press, as by someone who runs down the list without
  // looking again. If a finished row left at once, the rows below would move up and the next press
  // would hit the wrong one.
  const marks = await Promise.all(
    texts.map((text) => centreOf(row(text).getByRole('button').first())),
  )
  for (const [index, { x, y }] of marks.entries()) {
    // Tasks arrive before the presses with index 1, 3 and 5, in the middle of the series.
    if (index % 2) {
      add(`A routine's ${index}`)
      announce()
    }
    // The second half of a double click takes nothing back.
    await page.mouse.click(x, y, { clickCount: 2, delay: 5 })
    await wait(60)
  }
  // Each task once and in order: no press went astray, and no double click counted twice.
  await expect.poll(() => asked).toEqual(texts)
  await tasks.getByText('Could not complete “Errand 3”. It has changed.').waitFor()
  // The three new tasks have been announced, but wait as long as the pointer is on the list.
  expect(await row('A routine').count()).toBe(0)

  // Once the user has gone, what is done leaves, and the new ones come.
  await page.mouse.move(700, 10)
  await row("A routine's 5").waitFor()
  // Six of the seven are done and leave; the refused one stays.
  await expect.poll(() => row('Errand').count()).toBe(1)
  await row('Errand 3').waitFor()

  // Who has dismissed the wrong one takes it back in its place.
  await row('Errand 3').hover()
  await button(tasks, 'Dismiss Errand 3').click()
  await row('Errand 3').getByText('Dismissed').waitFor()
  const reopen = answers['obligations.reopen']
  answers['obligations.reopen'] = () => {
    throw new ProductError('conflict', 'It has changed.')
  }
  await button(tasks, 'Reopen Errand 3').click()
  await tasks.getByText('Could not restore “Errand 3”. It has changed.').waitFor()
  // The refusal was for one press. With the kept function back, the same button works.
  answers['obligations.reopen'] = reopen
  await button(tasks, 'Reopen Errand 3').click()
  await button(tasks, 'Complete Errand 3').waitFor()

  // Also when the page moves away from under the pointer, which only the user ends by moving it.
  await button(tasks, 'Dismiss Errand 3').click()
  // Shifts the panel down while the pointer rests. A browser can report that the pointer has left
  // although nobody moved it. The ten frames give the page time for a wrong reaction, as there is
  // no text to wait for when nothing should happen.
  const move = (top: string) =>
    tasks.evaluate(async (panel, top) => {
      panel.style.translate = `0 ${top}`
      for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame)
    }, top)
  await move('600px')
  expect(await row('Errand 3').count()).toBe(1)
  await move('0')
  await page.mouse.move(700, 10)
  await expect.poll(() => row('Errand 3').count()).toBe(0)
})

test('a dashboard is arranged by pointer and keyboard, and is the same after a restart', async () => {
  const { page, table, panel, reload } = await openToday()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  let failures = 1
  const slowly = table.answers
  slowly['dashboard.save'] = async ({ dashboard }) => {
    await wait(100)
    // The first save finds 1 and fails, the second finds 0 and passes, and so do those after it. A
    // saved layout becomes the next answer to dashboard.get, so the reload at the end shows what
    // was really saved.
    if (failures-- > 0) throw new ProductError('internal', 'The disk is full.')
    slowly['dashboard.get'] = dashboard
    return dashboard
  }
  await button('Customize').click()

  const handle = await centreOf(button('Move Tasks'))
  await page.mouse.move(handle.x, handle.y)
  await page.mouse.down()
  // The steps give the page several movements between press and release, as a hand would.
  await page.mouse.move(handle.x + 300, handle.y + 20, { steps: 3 })
  await page.mouse.move(handle.x + 560, handle.y + 20, { steps: 3 })
  await page.mouse.up()
  await page.getByRole('alert').getByText('The disk is full.').waitFor()
  // "Done" must not end the arranging while a save has failed: panels are removed below without
  // pressing "Customize" again.
  await button('Done').click()
  await button('Retry').click()

  await button('Remove Email').click()
  await page.getByText('Email removed', { exact: true }).waitFor()
  // Takes back the removal of Email, the last thing done.
  await page.keyboard.press('Control+z')
  await button('Remove Memory overview').click()
  await button('Move Up next').focus()
  // Enter picks the panel up, the arrow moves it, and Enter puts it down.
  for (const key of ['Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await button('Resize Tasks height').focus()
  // Nobody has put it down: "Done" does.
  for (const key of ['Enter', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
  await button('Add panel').click()
  await button('Add AI usage').click()
  await page.keyboard.press('Escape')
  await button('Done').click()
  await button('Customize').waitFor()

  // Reads each panel's name with the inline style of its parent, so that a change of place, size
  // or order shows as a different text.
  const places = () =>
    page.locator('[data-instance]').evaluateAll((panels) =>
      panels.map((panel) => {
        const style = panel.parentElement!.getAttribute('style')
        return `${(panel as HTMLElement).dataset.instance} ${style}`
      }),
    )
  const arranged = await places()
  // Without a number here, two empty lists would pass as equal.
  expect(arranged).toHaveLength(7)
  await reload()
  await panel('AI usage').waitFor()
  expect(await places()).toEqual(arranged)
})

test('after a night’s sleep the page shows the new day', async () => {
  const { page, table, panel } = await openToday({
    'calendar.get'() {
      throw new ProductError('internal', 'The calendar can’t be read.')
    },
  })
  const shown = page.getByRole('group', { name: 'Dashboard date' })
  // Noon in UTC, also written out in UTC, gives the same date in whatever time zone the test runs.
  const today = new Date(`${at('today')}T12:00:00Z`)
  const label = (date: Date) =>
    date.toLocaleDateString('en-US', {
      weekday: 'short',
      month: 'short',
      day: 'numeric',
      timeZone: 'UTC',
    })
  await shown.getByText(label(today)).waitFor()
  await button(page, 'Complete Write the sentence on the margin').waitFor()
  // Also a calendar that was opened before it could be read.
  await button(page, 'Open calendar').click()
  await page.getByRole('tab', { name: 'Overview' }).click()

  // A day has 86,400,000 ms, and UTC knows no summer time, so this is noon of the next date.
  const tomorrow = new Date(today.getTime() + 86_400_000)
  const date = tomorrow.toISOString().slice(0, 10)
  const week = table.answers['obligations.week'] as () => object
  // Only the tasks know the new date at first. The date of the page follows later, and both states
  // are checked.
  table.answers['obligations.week'] = () => ({ ...week(), localDate: date }) as never
  table.send('workspace.event', { type: 'changed', path: null, documentId: null })
  // What was planned for yesterday is late now, also while the page still has yesterday's date.
  const late = panel('Tasks').getByRole('region', { name: 'Past due' })
  await late.getByText('Write the sentence on the margin').waitFor()
  await shown.getByText(label(today)).waitFor()
  table.answers['dashboard.context.get'] = {
    localDate: date,
    weekStart: date,
    weekEnd: date,
    nextDateBoundaryAt: new Date(tomorrow.getTime() + 43_200_000).toISOString(),
  }
  // Stands in for the user's return to the window, which makes the page ask for its day again.
  await page.evaluate(() => dispatchEvent(new Event('focus')))
  await shown.getByText(label(tomorrow)).waitFor()
  await late.getByText('Write the sentence on the margin').waitFor()
  await page.getByRole('tab', { name: 'Calendar' }).click()
  await expect.poll(() => page.getByLabel('Calendar date').inputValue()).toBe(date)
})

test('whoever can’t be told the day is told so, and tries again', async () => {
  // The working answer is set aside, so that it can be put back when the user tries again.
  const { 'dashboard.context.get': day, ...answers } = dayAnswers()
  const table = new AnswerTable({
    ...answers,
    'dashboard.context.get'() {
      throw new ProductError('internal', 'The time zone can’t be read.')
    },
  })
  const { page } = await openWorkspaceWindow(await makeHome(), { table })
  const upNext = page.getByRole('region', { name: 'Up next', exact: true })
  const view = page.getByRole('tabpanel')
  await upNext.getByText('The time zone can’t be read.').waitFor()
  for (const name of ['Briefing', 'Calendar']) {
    await page.getByRole('tab', { name }).click()
    await view.getByRole('alert').getByText('The time zone can’t be read.').waitFor()
  }
  table.answers['dashboard.context.get'] = day
  // The loop has ended on the calendar, so this is the calendar's own button, and its date has to
  // appear without a reload.
  await button(view, 'Try again').click()
  await page.getByLabel('Calendar date').waitFor()
})

test('a full day can be used by everyone, on any page width', async () => {
  const { page, panel } = await openToday()
  const problems = async () => expect(await findAccessProblems(page)).toEqual([])
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    await problems()
  }
  await page.setViewportSize({ width: 900, height: 700 })
  await problems()

  // By keyboard alone: to the tasks, and one of them done.
  await page.getByRole('tab', { name: 'Overview' }).focus()
  // End leads to the last tab and Home, further down, to the first. The focus has to go along.
  await page.keyboard.press('End')
  const week = page.getByRole('navigation', { name: 'Current week' })
  await week.waitFor()
  expect(await page.getByRole('tab', { name: 'Tasks' }).evaluate(hasFocus)).toBe(true)
  await problems()
  await button(page, 'Add task').focus()
  await page.keyboard.press('Enter')
  await page.getByPlaceholder('Add a task').press('Escape')
  // Escape closes the field, and the focus returns to the button that opened it. Otherwise a
  // keyboard user would have to start again from the top.
  expect(await button(page, 'Add task').evaluate(hasFocus)).toBe(true)
  const task = 'Call Ms Keller about the chairs'
  await button(page, `Complete ${task}`).focus()
  await page.keyboard.press('Enter')
  await button(page, `Reopen ${task}`).waitFor()
  // The button changes its name from "Complete" to "Reopen" and has to keep the focus, so that the
  // same key can take the step back.
  expect(await button(page, `Reopen ${task}`).evaluate(hasFocus)).toBe(true)
  await page.getByRole('tab', { name: 'Tasks' }).focus()
  await page.keyboard.press('Home')
  await panel('Up next').waitFor()
})

/**
 * Tests above use this constant although it stands below them: their bodies run only after the
 * whole module has been evaluated.
 */
const button = (page: Page | Locator, name: string) =>
  page.getByRole('button', { name, exact: true })
/**
 * Runs inside the page, where it is sent as text, so it can use nothing else from this module.
 */
const hasFocus = (element: Element) => element === document.activeElement
