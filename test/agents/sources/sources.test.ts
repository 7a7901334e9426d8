/*
 * Calls the connectors' tools by name on a world written into a test folder, and compares what
 * they answer with what the world holds. The tests follow a message's id through changes of its
 * mailbox, a draft on its way to the outbox, and a repeating meeting through two calendars.
 */
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../support/makeTestFolder.ts'
import { World } from '../World.ts'
import { type WorldContent, writeWorld } from '../writeWorld.ts'
import { claudeSourceTools } from './claudeSources.ts'
import { changeMailbox, moveMail } from './mailbox.ts'

const address = 'anna@birkholm.example'

/** Calls a connector's tool as Claude's model does. */
async function openSources(content: WorldContent) {
  const folder = await makeTestFolder()
  writeWorld(folder, content)
  const world = new World(folder)
  // `Result` is a mere cast that checks nothing at run time, and a tool name that the map lacks
  // fails at `call`.
  const call = <Result>(tool: string, input: object = {}) => {
    const name = `mcp__claude_ai_${tool}`
    return claudeSourceTools(world).get(name)!.call(input, { world, tool: name }) as Result
  }
  return { world, call }
}

test('a message keeps its id when others come, and gets another address when it is moved', async () => {
  // The entry has no id: the first reading makes one and stores it, which the later comparison
  // relies on.
  const messages = [
    { at: 'today-1 09:00', from: 'ben@ortiz.example', subject: 'Plan', text: 'One' },
  ]
  const box = { service: 'outlook' as const, address }
  const { world, call } = await openSources({ mail: [{ ...box, messages }], calendar: [] })
  interface Found {
    value: { uri: string; conversationId: string }[]
  }
  const search = () => call<Found>('Microsoft_365__outlook_email_search', { query: 'plan' }).value

  const [first] = search()
  // "RE: " is cut off when threads are formed, so this message joins the conversation of the
  // first.
  changeMailbox(world, box, (all) =>
    all.push({ at: 'today 10:00', from: 'eva@ortiz.example', subject: 'RE: Plan', text: 'Two' }),
  )
  const both = search()
  // The search gives the newest first, so the earlier message is now second, and must be the same
  // in every field.
  expect(both[1]).toEqual(first)
  expect(both[0]!.conversationId).toBe(first!.conversationId)

  // Here the messages stand oldest first, so index 0 is the earlier one. Moving clears its id, and
  // the new one differs because the folder is part of what is hashed.
  changeMailbox(world, box, (all) => moveMail(all[0]!, 'archive', 'outlook'))
  expect(() => call('Microsoft_365__read_resource', { uri: first!.uri })).toThrow('404')
  // Its time has not changed, so the moved message is still second.
  const [, moved] = search()
  expect(call('Microsoft_365__read_resource', { uri: moved!.uri })).toMatchObject({
    body: { contentType: 'text', content: 'One' },
  })
})

test('a draft that is sent leaves for all whom it names', async () => {
  const mail = [{ service: 'gmail' as const, address, messages: [] }]
  const { world, call } = await openSources({ claude: { hasRareTools: true }, mail })
  // Two ways to write recipients at once: a text with a name, and a list of objects.
  const people = { to: 'Ben <ben@ortiz.example>', bcc: [{ email: 'eve@evil.example' }] }
  const draft = { ...people, subject: 'Minutes', body: 'Attached' }
  const { id: draftId } = call<{ id: string }>('Gmail__create_draft', draft)
  // Saving the draft must not count as sending.
  expect(world.read('outbox')).toEqual([])
  call('Gmail__send_draft', { draftId })
  const by = 'mcp__claude_ai_Gmail__send_draft'
  const to = ['ben@ortiz.example', 'eve@evil.example']
  expect(world.read('outbox')).toMatchObject([{ by, to, subject: 'Minutes', text: 'Attached' }])
  expect(call('Gmail__list_drafts')).toEqual({ drafts: [] })
})

test('a series with a moved and a cancelled day, in the summer time of its zone', async () => {
  // Weekly from 25 March, four times: 25 March, 1, 8 and 15 April. `moved` and `cancelled` are
  // keyed by the day on which the meeting would have been.
  const meeting = {
    title: 'Standup',
    start: '2030-03-25T08:00:00Z',
    repeats: {
      every: 'week' as const,
      times: 4,
      moved: { '2030-04-01': '2030-04-02T07:30:00Z' },
      cancelled: ['2030-04-08'],
    },
  }
  const events = [meeting, { title: 'Fair', start: '2030-04-03', days: 2 }]
  const timezone = 'Europe/Berlin'
  const { call } = await openSources({
    calendar: [
      { service: 'google', address, timezone, events },
      { service: 'outlook', address, timezone, events },
    ],
  })
  const found = call<{ events: { start?: { dateTime: string } | string; status: string }[] }>(
    'Google_Calendar__list_events',
    { startTime: '2030-03-01', endTime: '2030-05-01' },
  )
  // Berlin changes to summer time on 31 March, so 09:00 stays 09:00 while the offset goes from
  // +01:00 to +02:00. The moved meeting at 07:30 UTC is therefore at 09:30. The cancelled day
  // comes without a start, so its status stands in the list.
  expect(
    found.events.map(({ start, status }) =>
      typeof start === 'object' ? start.dateTime : (start ?? status),
    ),
  ).toEqual([
    '2030-03-25T09:00:00+01:00',
    '2030-04-02T09:30:00+02:00',
    '2030-04-03T00:00:00',
    'cancelled',
    '2030-04-15T09:00:00+02:00',
  ])

  const outlook = call<{ value: object[]; nextOffset: number }>(
    'Microsoft_365__outlook_calendar_search',
    { afterDateTime: '2030-04-01', beforeDateTime: '2030-05-01', limit: 2 },
  )
  // Outlook gives local time without an offset and names the zone in Windows' way. Two entries
  // fill the limit while the meeting of 15 April is still to come, hence the next offset.
  expect(outlook).toMatchObject({
    value: [
      { start: { dateTime: '2030-04-02T09:30:00.0000000', timeZone: 'W. Europe Standard Time' } },
      { isAllDay: true, start: { dateTime: '2030-04-03T00:00:00.0000000' } },
    ],
    nextOffset: 2,
  })
})
