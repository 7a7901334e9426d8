/*
 * Checks that the window keeps to the right day and the right place while time, zone and view
 * change. The first test holds a clock and a zone of its own, which the replaced answers read, and
 * moves the page's clock along with them. The second walks from the overview through briefing,
 * calendar and assistant and back, and compares scroll positions noted on the way. Both install
 * the clock and then reload, so that the page starts under it.
 */
import { expect, test } from 'vitest'
import { localDateContext } from '../src/shared/localDateContext.ts'
import type { CalendarRange } from '../src/shared/records/calendar.ts'
import { AnswerTable } from './support/AnswerTable.ts'
import { events } from './support/day/calendar.ts'
import { dayAnswers } from './support/day/dayAnswers.ts'
import { at, timezone } from './support/day/facts.ts'
import { findAccessProblems } from './support/findAccessProblems.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'

const hour = 3_600_000

async function openDay() {
  const table = new AnswerTable(dayAnswers())
  const window = await openWorkspaceWindow(await makeHome(), { table })
  const { page } = window
  const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click()
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  return { ...window, table, tab, button }
}

test('each morning of a working week, also after a flight and in a new month, is that day’s', async () => {
  const { page, table, tab, reload } = await openDay()
  const { answers } = table
  // The services read the same clock as the page.
  let now = lastMorningsOfMonth()
  let zone = timezone
  // Computed anew at each call, so moving now or zone moves the dates in the answers and in the
  // expectations together.
  const today = () => localDateContext(new Date(now), zone).localDate
  const tasks = answers['obligations.week'] as () => object
  const calendar = answers['calendar.get'] as (range: CalendarRange) => object
  const zones = () => ({ preference: 'system', systemTimezone: zone, effectiveTimezone: zone })
  Object.assign(answers, {
    'dashboard.context.get': () => localDateContext(new Date(now), zone),
    'workspace.timezone.get': zones,
    'obligations.week': () => ({ ...tasks(), localDate: today() }),
    'calendar.get': (range: CalendarRange) => ({
      ...calendar(range),
      timezone: zone,
      today: today(),
    }),
  })
  await page.clock.install({ time: now })
  await reload()

  const showsToday = async () => {
    const label = (options: Intl.DateTimeFormatOptions) =>
      new Date(`${today()}T12:00Z`).toLocaleDateString('en-US', { ...options, timeZone: 'UTC' })
    const short = label({ weekday: 'short', month: 'short', day: 'numeric' })
    await tab('Overview')
    await page.getByRole('group', { name: 'Dashboard date' }).getByText(short).waitFor()
    // Works out the expected meeting from the same events. Whole days and anything of 24 hours or
    // more are left out, and a meeting that has begun counts until it ends: 11:00 to 11:30 is
    // still next at 11:15.
    const next = events
      .filter(
        ({ allDay, start, end }) => !allDay && Date.parse(end) - Date.parse(start) < 24 * hour,
      )
      .filter(({ end }) => Date.parse(end) > now)
      .sort((a, b) => Date.parse(a.start) - Date.parse(b.start))[0]!
    await page.getByRole('region', { name: 'Up next' }).getByText(next.title).waitFor()
    await tab('Briefing')
    await page.getByRole('group', { name: 'Briefing date' }).getByText(short).waitFor()
    await tab('Calendar')
    const day = label({ weekday: 'short' }) + label({ day: 'numeric' }).padStart(3)
    await page.locator('[aria-current="date"]').getByText(day).first().waitFor()
    await page.getByRole('heading', { name: label({ month: 'long', year: 'numeric' }) }).waitFor()
  }
  for (let morning = 0; morning < 6; morning++) {
    await showsToday()
    // Ten hours of work, then a night with the lid closed, and a minute to wake up.
    now += 24 * hour
    await page.clock.setSystemTime(now)
    // Setting the system time fires no timers; letting a minute run does, which gives the page its
    // chance to notice the new day. The test's own now follows by the same minute.
    await page.clock.runFor(60_000)
    now += 60_000
  }
  // Where it is evening at home, the next day has begun on the other side of the world.
  now += 12 * hour
  await page.clock.setSystemTime(now)
  // By now it is 20:06 UTC, which is 8:06 or 9:06 the next morning in Auckland. The zone changes
  // before the news is sent, since the requests that follow read it.
  zone = 'Pacific/Auckland'
  table.send('workspace.timezone.changed', zones())
  await showsToday()
})

test('from the next meeting to its briefing, the calendar, a question and back, all is where it was', async () => {
  const { page, table, tab, button, reload } = await openDay()
  await page.setViewportSize({ width: 1440, height: 600 })
  const title = 'Call with Clara Lindqvist about the loan'
  await page.clock.install({ time: new Date(at('today 10:50')) })
  await reload()

  await page.getByRole('region', { name: 'Up next' }).getByText(title).waitFor()
  await button('Open briefing').click()
  const brief = page.getByRole('tabpanel', { name: title })
  const source = brief.getByText('Clara Lindqvist: Re: Odense hall')
  await source.click()
  await brief.getByRole('blockquote').waitFor()
  await source.click()
  const place = () => brief.evaluate((element) => Math.round(element.getBoundingClientRect().top))
  await page.mouse.wheel(0, 170)
  await expect.poll(place).toBeLessThan(0)
  const left = await place()

  await tab('Calendar')
  const hours = page.getByRole('region', { name: 'Hours' })
  // Answers where the region really stands, because its starting place isn't known here and
  // scrolling stops at the end.
  const scrolled = await hours.evaluate((element) => {
    element.scrollBy(0, 100)
    return element.scrollTop
  })
  // The dot lets any single character stand between the time and AM, as some versions of Intl put
  // a narrow no-break space there. exact has no effect on a pattern, hence the anchors.
  const event = button(new RegExp(`^${title}, 11:00.AM–11:30.AM, Google Calendar · Work$`))
  await event.click()
  table.answers['calendar.open'] = { opened: false }
  await button('Join meeting').click()
  const dialog = page.getByRole('dialog', { name: title })
  await dialog.getByText('This event link is no longer available.').waitFor()
  expect(await findAccessProblems(page)).toEqual([])
  await page.keyboard.press('Escape')
  // Focus has to be back on the event, because the Enter that follows goes to whatever holds it.
  await expect
    .poll(() => event.evaluate((element) => element === document.activeElement))
    .toBe(true)

  await page.keyboard.press('Enter')
  await button('Ask Tavrin').last().click()
  const composer = page.getByPlaceholder('Ask Tavrin anything')
  await expect.poll(() => composer.inputValue()).toContain(`{"title":"${title}"`)
  await page.goBack()
  await expect.poll(() => hours.evaluate((element) => element.scrollTop)).toBe(scrolled)
  await event.click()
  await button('Open briefing').click()
  await brief.waitFor()
  await expect.poll(place).toBe(left)
})

/** Eight o'clock of the day three days before a month ends. */
function lastMorningsOfMonth() {
  const date = new Date(`${at('today')}T08:00:00Z`)
  // Day 0 is the last of the month before, so -2 is two days earlier: in January this gives the
  // 29th, and six mornings run from there to 3 February. In December, month 12 rolls over into the
  // next year.
  return Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, -2, 8)
}
