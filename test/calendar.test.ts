/*
 * Reads invented calendars through the connectors of each provider and compares what the page
 * shows for each account. `openCalendars` chooses the provider and returns three helpers that are
 * used in turn: `change` alters the world, `refresh` reads it, `shown` tells what the user sees.
 * Both calendars hold the same events, so a healthy reading gives two equal lists. The later tests
 * make one calendar fail and follow how it is reported, retried and found again.
 */
import { expect, test, vi } from 'vitest'
import type { Calendar } from './agents/sources/calendars.ts'
import { startAiShell } from './support/startAiShell.ts'

/**
 * The page is expected to show only the address, without the name.
 */
const ben = 'Ben Ortiz <ben@ortiz-architects.example>'
const patience = { interval: 100 }

/** All that connectors write, in each of the user's calendars. */
const events: Calendar['events'] = [
  { title: 'Stand-up', start: '2030-05-01T07:00:00Z', repeats: { every: 'week', times: 3 } },
  { title: 'Invitation', start: '2030-05-02T11:00:00Z', organizer: ben },
  { title: 'Reminder', start: '2030-05-02T12:00:00Z', minutes: 0 },
  { title: 'Fair', start: '2030-05-03', days: 3 },
  { title: 'Dinner', start: '2030-05-04T21:30:00Z', minutes: 90 },
  { title: 'Called off', start: '2030-05-05T10:00:00Z', cancelled: 'without start' },
  { title: 'Odd', start: '2030-05-06T10:00:00Z', odd: { end: 'soon' } },
  { title: 'Birthday', start: '2030-05-07', kind: 'birthday' },
  {
    title: 'Long link',
    start: '2030-05-08T13:00:00Z',
    odd: { hangoutLink: `https://meet.example/${'x'.repeat(3000)}` },
  },
]
/**
 * The zones differ on purpose: the same moments have to come out in UTC, and dates without a time
 * must not shift.
 */
const calendar: Calendar[] = [
  { service: 'google', address: 'anna.berg@birkholm.example', timezone: 'Asia/Tokyo', events },
  { service: 'outlook', address: 'anna@birkholm.example', timezone: 'Europe/Paris', events },
]
/**
 * Six weeks that contain every event above, including the later repetitions and the date to which
 * one is moved.
 */
const range = { from: '2030-04-28', to: '2030-06-09' }

async function openCalendars(providerId: string) {
  const opened = await startAiShell({ calendar })
  const { request, agents, untilEnded } = opened
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  // The catalog is read before a profile is chosen, so that the provider's connections are known;
  // the choice is repeated until it is accepted.
  await request('connectors.catalog', { refresh: true, providerId })
  const routineId = 'calendar-refresh'
  await vi.waitFor(() => request('routines.preference.update', { routineId, runProfile }), patience)
  return {
    ...opened,
    // Resolves when the run has ended, in whatever state, so failures can be examined too.
    async refresh() {
      const { occurrenceId } = await request('calendar.refresh', range)
      return untilEnded(occurrenceId)
    },
    /** What the page shows of each calendar. */
    async shown() {
      // Each event becomes a line of start, title and attendees, such as "2030-05-03 Fair", under
      // the account it belongs to. Sorting makes the lists comparable.
      const { events, accounts } = await request('calendar.get', range)
      return accounts.map(({ accountId, freshness, issue }) => ({
        freshness,
        issue,
        events: events
          .filter((event) => event.accountId === accountId)
          .map(({ start, title, attendees }) => [start, title, ...attendees].join(' '))
          .sort(),
      }))
    },
    // Changes the first event with this title in both calendars. An unknown title throws instead
    // of passing unnoticed.
    change(title: string, fields: Partial<Calendar['events'][number]>) {
      agents.world.change('calendar', (calendars) => {
        for (const { events } of calendars) {
          Object.assign(events.find((event) => event.title === title)!, fields)
        }
      })
    },
  }
}

test.each(['anthropic', 'openai'])(
  '%s reads everything that calendars hold',
  async (providerId) => {
    const { refresh, shown, change, agents } = await openCalendars(providerId)
    // The weekly event appears three times, on 1, 8 and 15 May. "Called off" and "Odd" are
    // missing: one is cancelled, the other has an end that is no time.
    const expected = [
      '2030-05-01T07:00:00Z Stand-up',
      '2030-05-02T11:00:00Z Invitation ben@ortiz-architects.example',
      '2030-05-02T12:00:00Z Reminder',
      '2030-05-03 Fair',
      '2030-05-04T21:30:00Z Dinner',
      '2030-05-07 Birthday',
      '2030-05-08T07:00:00Z Stand-up',
      '2030-05-08T13:00:00Z Long link',
      '2030-05-15T07:00:00Z Stand-up',
    ]
    // An event that cannot be read leaves this notice, but the run still completes and the account
    // stays current.
    const issue = 'Some calendar events could not be refreshed. Retry refresh.'
    const both = (events: string[]) =>
      Array.from({ length: 2 }, () => ({ freshness: 'current', issue, events }))
    expect(await refresh()).toMatchObject({ state: 'completed', attention: 'none' })
    expect(await shown()).toEqual(both(expected))

    change('Invitation', { start: '2030-05-20T11:00:00Z' })
    change('Dinner', { cancelled: true })
    // The second reading meets trouble from the model and from a calendar tool, and must still
    // bring in both changes.
    agents.order('claude model', { days: 5 })
    agents.order('Google_Calendar', { exit: 1 })
    await refresh()
    // Moved and cancelled events are taken out, then the new date is appended. 20 May is later
    // than all the others, so the list stays sorted.
    const kept = expected.filter((event) => !/Dinner|Invitation/.test(event))
    const moved = '2030-05-20T11:00:00Z Invitation ben@ortiz-architects.example'
    expect(await shown()).toEqual(both([...kept, moved]))
  },
)

test('a calendar that is down says why, holds up no other one, and is then read alone', async () => {
  const { refresh, shown, agents, request, untilEnded } = await openCalendars('anthropic')
  // Read anew at each call, over all starts, so that counts before and after a retry can be
  // compared.
  const calls = () => agents.starts('claude').flatMap((start) => start.calls)
  agents.order('Google_Calendar', { status: 401, always: true })
  const { stepReceipts, ...run } = await refresh()
  expect(run).toMatchObject({
    state: 'partial',
    message: 'Google Calendar: Calendar read access needs attention. 1 of 2 accounts completed.',
  })
  // The failed step names where the user can help, apart from the message of the whole run.
  expect(stepReceipts[0]?.problem).toMatchObject({ action: 'connector-settings' })
  const blocked = {
    freshness: 'missing',
    issue: 'Calendar read access was blocked. Review account access and standing authority.',
    events: [],
  }
  // The healthy account comes first here, although `calendar` lists the failing service first.
  expect(await shown()).toEqual([expect.objectContaining({ freshness: 'current' }), blocked])

  // Empties the list in place, which ends the standing 401.
  agents.world.change('orders', (orders) => orders.splice(0))
  // Marks where the retry begins, so that earlier calls do not count below.
  const before = calls().length
  const [issue] = (await request('routines.overview', {})).issues
  // With the step the retry is limited to what failed; the occurrence alone would name the whole
  // run.
  const { occurrenceId, stepId } = issue!
  const retry = await request('routines.retry', { occurrenceId, stepId })
  await untilEnded(retry.occurrenceId)
  expect(await shown()).toMatchObject([{ freshness: 'current' }, { freshness: 'current' }])
  const outlook = calls()
    .slice(before)
    .filter(({ tool }) => tool.includes('Microsoft'))
  // The healthy calendar was not read a second time.
  expect(outlook).toEqual([])
})

test('access that was mended elsewhere is found when the user looks for connections', async () => {
  const { refresh, shown, agents, request } = await openCalendars('anthropic')
  agents.order('Google_Calendar', { status: 401, always: true })
  expect(await refresh()).toMatchObject({ state: 'partial' })
  // Tavrin has looked again by itself, and waits for the user now.
  await vi.waitFor(async () => {
    const [issue] = (await request('routines.overview', {})).issues
    expect(issue?.problem?.supervision).toMatchObject({ userActionRequired: true })
  }, patience)
  agents.world.change('orders', (orders) => orders.splice(0))
  // No refresh is requested after this: reading the catalog has to set off the new attempt.
  await request('connectors.catalog', { refresh: true, providerId: 'anthropic' })
  await vi.waitFor(
    async () =>
      expect(await shown()).toMatchObject([{ freshness: 'current' }, { freshness: 'current' }]),
    patience,
  )
})

test('a calendar that has signed the user out says so, until it can be read again', async () => {
  const { refresh, shown, agents, request } = await openCalendars('anthropic')
  // Here no call fails; the list of connectors itself says that a sign-in is needed.
  agents.world.change('claude', ({ connectors }) => {
    connectors['Google Calendar'] = '! Needs authentication'
  })
  await request('connectors.catalog', { refresh: true, providerId: 'anthropic' })
  const { stepReceipts, message } = await refresh()
  expect(message).toContain('Google Calendar: Calendar read access needs attention.')
  expect(stepReceipts[0]?.problem).toMatchObject({ action: 'connector-settings' })

  // Takes the notice away again. The catalog is not asked for this time, so the refresh has to
  // find out by itself that the calendar can be read.
  agents.world.change('claude', (claude) => {
    claude.connectors = {}
  })
  await refresh()
  expect(await shown()).toMatchObject([{ freshness: 'current' }, { freshness: 'current' }])
})
