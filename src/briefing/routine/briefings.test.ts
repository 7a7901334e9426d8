import { expect, test } from 'vitest'
import { changeMailbox } from '../../../test/agents/sources/mailbox.ts'
import { openBriefings, userAddress } from '../../../test/support/openBriefings.ts'
import type { BriefingSnapshot } from '../../shared/records/briefing.ts'

const mailOf = (name: string, at = '2030-04-30T10:00:00Z') => ({
  at,
  from: `${name}@client.example`,
  subject: `Our meeting: ${name}`,
  text: `Dear Anna, ${name} is looking forward to our meeting of ${at}.`,
})
const [today, tomorrow] = ['2030-05-01', '2030-05-02']

type Briefings = Awaited<ReturnType<typeof openBriefings>>
let briefings: Briefings

/** One meeting with each guest, an hour after the other. */
async function open(guests: string[], date = today) {
  briefings = await openBriefings(guests.map((guest) => mailOf(guest)))
  for (const [index, guest] of guests.entries()) {
    const hour = String(10 + index)
    briefings.calendars.add(guest, `${date}T${hour}:00:00Z`, [`${guest}@client.example`])
  }
  return briefings
}

const titles = (briefing: BriefingSnapshot | null) => briefing?.meetings.map(({ title }) => title)
const states = (briefing: BriefingSnapshot | null) =>
  briefing?.meetings.map(({ title, preparation }) => `${title}: ${preparation?.status}`)

test('a full day is prepared over several turns, each meeting researched once, with its own sources', async () => {
  const guests = ['ada', 'ben', 'clara', 'david', 'eva']
  const { calendars, model, run, store, changes } = await open(guests)
  calendars.add('Team', `${today}T08:00:00Z`, ['emma@birkholm.example'])
  calendars.add('Next week', '2030-05-07T08:00:00Z', ['ada@client.example'])

  const { outcome, failedTargetIds, summary } = await run()
  expect([outcome, failedTargetIds]).toEqual(['completed', []])
  expect(summary).toBe('7 daily briefings checked; 0 meeting briefs reused, 6 prepared.')
  expect(model.researched()).toEqual([...guests, 'Next week'])
  expect(new Set(changes).size).toBe(7)
  const briefing = (await store.read(today))!
  expect(titles(briefing)).toEqual(guests)
  for (const [index, { evidenceIds, briefMarkdown }] of briefing.meetings.entries()) {
    const cited = briefing.evidence.filter(({ evidenceId }) => evidenceIds.includes(evidenceId))
    const [mail, ...others] = cited.filter(({ kind }) => kind === 'mail')
    expect([mail?.excerpt, others]).toEqual([mailOf(guests[index]!).text, []])
    expect(briefMarkdown).toContain(`[${mail!.evidenceId}]`)
  }
  expect(await store.readDraft(today)).toBeNull()
})

test('the next morning only looks for new mail, and prepares anew what it changes', async () => {
  const { clock, model, run, store } = await open(['ada', 'ben'], tomorrow)
  await run()
  expect(model.count('research')).toBe(2)
  const [before] = (await store.read(tomorrow))!.meetings
  clock.sleep(24 * 3_600_000)
  const mailbox = { service: 'gmail' as const, address: userAddress }
  changeMailbox(model.world, mailbox, (mails) => mails.push(mailOf('ben', `${today}T20:00:00Z`)))
  const { outcome, summary } = await run()
  expect([outcome, summary]).toEqual([
    'completed',
    '7 daily briefings checked; 1 meeting briefs reused, 1 prepared.',
  ])
  expect(model.researched()).toEqual(['ada', 'ben', 'ben'])
  const [ada, ben] = (await store.read(tomorrow))!.meetings
  expect(ada).toMatchObject({ briefMarkdown: before!.briefMarkdown })
  expect(Date.parse(ada!.preparation!.checkedAt)).toBe(clock.now().getTime())
  expect(ben!.briefMarkdown).toContain(`${today}T20:00:00Z`)
  // Two accounts... one mailbox, four windows of six hours.
  expect(model.count('freshness')).toBe(4)
})

test('with one calendar down, its meetings stay, and what the other one has cancelled goes', async () => {
  const { calendars, clock, run, store } = await open(['ada', 'ben'])
  calendars.add('Museum', `${today}T15:00:00Z`, ['grete@client.example'], { accountId: 'museum' })
  await run()
  expect(titles(await store.read(today))).toEqual(['ada', 'ben', 'Museum'])
  clock.sleep(3_600_000)
  calendars.events.splice(0, 1)
  calendars.accounts.museum.failure = { code: 'authentication' }
  calendars.reads.length = 0
  const failed = await run({ targetIds: [today] })
  const briefing = await store.read(today)
  expect(states(briefing)).toEqual(['ben: ready', 'Museum: retry'])
  expect(briefing?.coverage.missingSources).toHaveLength(1)
  expect(failed).toMatchObject({ outcome: 'partial' })
  expect(calendars.reads).toEqual(['work', 'museum'])

  // After the sign-in only this calendar is read again.
  delete calendars.accounts.museum.failure
  calendars.reads.length = 0
  const target = failed.failedTargetIds.find((id) => id.startsWith('calendar-account'))!
  expect(await run({ targetIds: [target] })).toMatchObject({ outcome: 'completed' })
  expect(calendars.reads).toEqual(['museum'])
  expect(states(await store.read(today))).toEqual(['ben: ready', 'Museum: ready'])
})
