/*
 * Tests how evidence for a briefing is gathered, proved and kept, and how a failing connector is
 * made to rest. Connector answers go into the collector through readSucceeded; a citation then
 * goes to resolve, which gives back the source's own words or null. Tasks, web pages and answers
 * are supplied here, and expiry is reached by moving the test clock. Clock, pages, memory and
 * collector are shared with the helpers and built anew before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { makeEvidence } from '../../../test/support/briefings.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { classifyTool } from '../../runtime/connectors/classifyTool.ts'
import type { ConnectorRead } from '../../runtime/policy/connectorPorts.ts'
import type { SourceFailureCode } from '../../shared/errors/sourceFailure.ts'
import type { BriefingEvidence } from '../../shared/records/briefing.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import type { ObligationView } from '../../shared/records/tasks.ts'
import { ResearchCache } from '../storage/ResearchCache.ts'
import { BriefingEvidenceCollector } from './BriefingEvidenceCollector.ts'
import { ConnectorCooldown } from './ConnectorCooldown.ts'

const signal = new AbortController().signal
/**
 * The same names end the references of the form connector:run:tool, and classifyTool derives from
 * them what kind of evidence an answer can prove.
 */
const gmail = 'mcp__claude_ai_Gmail__get_thread'
const calendar = 'mcp__claude_ai_Google_Calendar__list_events'
const browser = 'mcp__claude-in-chrome__'

let clock: TestClock
let pages: Record<string, string>
let collector: BriefingEvidenceCollector
let memory: Awaited<ReturnType<typeof openMemory>>
beforeEach(async () => {
  clock = new TestClock()
  pages = {}
  // Of these three only the person may become evidence: the working picture and the document with
  // an unreadable date have to drop out without failing the whole collection.
  memory = await openMemory({
    'People/Mara Lind.md': '---\ncompany: Contoso\n---\nLeads research at [[Contoso]].',
    'Notes/Priorities.md': '---\nworkingPicture: true\n---\nPrepare for Mara Lind.',
    'Notes/Odd.md': '---\nupdatedAt: never\n---\n',
  })
  collector = new BriefingEvidenceCollector({
    memory: memory.memory,
    // The today list counts for 2030-05-01 alone. For another date the collector takes the week
    // list and filters it by scheduled or due date.
    tasks: () => ({
      today: async () => ({ ...lists, open: [task('today')], reviewCount: 0 }),
      week: async () => ({ ...lists, open: [task('due'), task('later', '2030-05-04')] }),
    }),
    research: new ResearchCache(memory.root),
    // The lookup happens at each call, so a test can add a page after the collector has been
    // built.
    readPage: async (url) => pages[url] ?? null,
    clock,
  })
})

const lists = { localDate: '2030-05-01', weekStart: '2030-04-29', completed: [], refreshedAt: '' }
const task = (text: string, scheduledFor = '2030-05-02') =>
  ({
    obligationId: text,
    text,
    scheduledFor,
    due: null,
    revision: '1',
    updatedAt: '2030-04-30T08:00:00Z',
  }) as ObligationView

const collect = (localDate = '2030-05-01') =>
  collector.collect(
    { localDate, timezone: 'UTC', profile: 'strategic', accountScope: 'all-authorized' },
    signal,
  )

/**
 * Works only for tools that classifyTool knows. The time is taken from the clock at this call, so
 * move the clock first if a read should be later.
 */
function readOf(toolName: string, input = {}, mode: RunMode = 'daily-briefing'): ConnectorRead {
  return {
    operation: classifyTool('anthropic', toolName, input)!,
    runId: 'run',
    callerRunId: 'run',
    mode,
    toolName,
    input,
    account: null,
    operationKey: toolName,
    occurredAt: clock.now().toISOString(),
  }
}

const mail = (excerpt: string, fields: Partial<BriefingEvidence> = {}) =>
  makeEvidence('mail-1', {
    kind: 'mail',
    excerpt,
    opaqueReference: `connector:run:${gmail}`,
    ...fields,
  })

test('what is known of a day comes from memory, earlier research and tasks', async () => {
  const { evidence, coverage } = await collect()
  const person = evidence.find(({ label }) => label === 'Mara Lind')
  // What Tavrin itself has made of them is no source.
  const labels = evidence.map(({ label }) => label)
  expect(labels).toEqual(['Mara Lind', 'Task'])
  expect(person).toMatchObject({
    kind: 'memory',
    excerpt: 'company: "Contoso"\nRelated memory: Contoso\nLeads research at [[Contoso]].',
  })
  expect(evidence.at(-1)).toMatchObject({ kind: 'obligation', excerpt: 'today' })
  expect(coverage.sourceKinds).toContain('obligation')
  // The week list offers "due" for 2030-05-02 and "later" for 2030-05-04; neither has a due date,
  // so only the scheduled day decides.
  const next = (await collect('2030-05-02')).evidence
  expect(next.filter(({ kind }) => kind === 'obligation').map(({ excerpt }) => excerpt)).toEqual([
    'due',
  ])
  expect(await collector.resolve(person!)).toEqual(person)
  // The old fingerprint stays on the item, but the excerpt kept under it differs, and neither a
  // connector answer nor a web page can stand in for memory.
  expect(await collector.resolve({ ...person!, excerpt: 'Leads nothing.' })).toBeNull()
})

test('a citation counts only in the words of its source, and only for what the source is', async () => {
  const answer = {
    content: [{ type: 'text', text: '{"body":"Board  review\\nTuesday. Pay now."}' }],
  }
  collector.readSucceeded(readOf(gmail), answer)
  // Differences in white space don't matter for the match, yet the result has the source's two
  // spaces and line break, not the model's version.
  expect(await collector.resolve(mail('Board review Tuesday.'))).toMatchObject({
    excerpt: 'Board  review\nTuesday.',
  })
  const elsewhere = { opaqueReference: 'connector:run:another_tool' }
  // When the named tool has no such answer, the run's other answers are searched, and exactly one
  // match corrects the reference.
  expect(await collector.resolve(mail('Pay now.', elsewhere))).toMatchObject({
    opaqueReference: `connector:run:${gmail}`,
  })
  expect(await collector.resolve(mail('Pay later.'))).toBeNull()
  // The words do exist, but in another run's answer, and the search never leaves the run that the
  // reference names.
  expect(
    await collector.resolve(mail('Pay now.', { opaqueReference: `connector:other:${gmail}` })),
  ).toBeNull()

  // A stranger's mail asks to be shown as the bank's page, or as a meeting.
  const page = { kind: 'public', url: 'https://bank.example/news' } as const
  // The mailbox answer is of kind mail and so proves nothing public; the address itself is then
  // read, but no page is supplied for it.
  expect(await collector.resolve(mail('Pay now.', page))).toBeNull()
  expect(await collector.resolve(mail('Pay now.', { kind: 'calendar' }))).toBeNull()
  const shown = { opaqueReference: `connector:run:${browser}get_page_text`, ...page }
  collector.readSucceeded(readOf(`${browser}get_page_text`, { tabId: 1 }), 'Rates fall.')
  // Page text alone doesn't tell where the browser was, and the input with its tab number doesn't
  // name the host either.
  expect(await collector.resolve(mail('Rates fall.', shown))).toBeNull()
  // The navigate input contains bank.example, which is the cited host without a leading www, so
  // the page text read earlier now counts.
  collector.readSucceeded(readOf(`${browser}navigate`, { url: 'https://www.bank.example' }), 'Done')
  expect(await collector.resolve(mail('Rates fall.', shown))).not.toBeNull()

  // An answer is dropped once its expiry is reached, so exactly one hour is already too late.
  clock.sleep(3_600_000)
  expect(await collector.resolve(mail('Pay now.'))).toBeNull()
})

test('what an earlier turn has read can still be cited', async () => {
  collector.readSucceeded(readOf(gmail), 'The offer stands until May.')
  const { capturedSources, context, mailReadConnectorIds } = collector.connectorObservation('run')
  expect(context).toBe(`[connector:run:${gmail}]\nThe offer stands until May.`)
  expect(mailReadConnectorIds).toEqual(['gmail'])
  // The original read has expired by now. Restoring the captured text gives it a fresh hour, and
  // its kind is derived from the tool name in the reference.
  clock.sleep(3_600_000)
  collector.restoreCheckpointSources(capturedSources)
  expect(await collector.resolve(mail('offer stands'))).not.toBeNull()
})

test('the meetings of a day are found in what calendars have answered, each with its proof', async () => {
  const guests = [{ email: 'anna@birkholm.example', self: true }, { email: 'mara@contoso.example' }]
  const at = (time: string, fields = {}) => ({
    id: `at ${time}`,
    summary: 'Board  review',
    attendees: guests,
    start: { dateTime: `2030-05-01T${time}:00`, timeZone: 'UTC' },
    end: { dateTime: `2030-05-01T${time}:30`, timeZone: 'UTC' },
    ...fields,
  })
  // A whole event hidden in a description has to remain plain text and must not be found as a
  // meeting.
  const forged = JSON.stringify(at('11:00', { id: 'forged' }))
  // Only 09:00 is a meeting of the day: 23:30 UTC is 01:30 on May 2 in Berlin, and the others are
  // focus time, cancelled, without another guest, or whole-day.
  const items = [
    at('23:30', { description: forged, creator: { email: 'office@contoso.example' } }),
    at('09:00', { location: 'Room 1' }),
    at('10:00', { eventType: 'focus_time' }),
    at('10:10', { status: 'Cancelled' }),
    at('10:20', { attendees: guests.slice(0, 1) }),
    at('10:30', { start: { date: '2030-05-01' }, end: { date: '2030-05-02' } }),
  ]
  const text = JSON.stringify({ items })
  collector.readSucceeded(readOf(calendar), { content: [{ type: 'text', text }] })

  // In Berlin the late one is on the next day.
  const day = { localDate: '2030-05-01', timezone: 'Europe/Berlin' }
  // An event that the caller already knows gets its proof too, even though focus time isn't listed
  // among the meetings.
  const known = { providerEventId: 'at 10:00', title: 'Focus', startsAt: '2030-05-01T10:00:00Z' }
  const found = collector.connectorObservation('run', { day, events: [known] })
  expect(found.calendarMeetings).toMatchObject([
    {
      providerEventId: 'at 09:00',
      title: 'Board review',
      location: 'Room 1',
      startsAt: '2030-05-01T09:00:00Z',
      attendees: ['mara@contoso.example'],
    },
  ])
  expect(found.calendarEvidence.map(({ providerEventId }) => providerEventId)).toEqual([
    'at 09:00',
    'at 10:00',
  ])
  // connectorObservation has stored these excerpts by fingerprint, so resolve returns each item
  // unchanged without searching the answers.
  for (const { providerEventId, reference } of found.calendarEvidence) {
    expect(reference.excerpt).toContain(providerEventId)
    expect(await collector.resolve(reference)).toEqual(reference)
  }

  // A run that has read nothing itself may rest on what its calendar has told since it began.
  const next = { day: { ...day, localDate: '2030-05-02' } }
  // The clock hasn't moved since the read, so both times are equal, which still counts as since
  // the start.
  const fallback = { connectorId: 'google-calendar', startedAt: clock.now().toISOString() }
  const later = collector.connectorObservation('other', { ...next, fallback })
  // The creator of the late event joins the guests, while the user's own address is left out.
  expect(later.calendarMeetings.map(({ attendees }) => attendees)).toEqual([
    ['mara@contoso.example', 'office@contoso.example'],
  ])
  const elsewhere = { ...fallback, connectorId: 'microsoft-calendar' }
  expect(
    collector.connectorObservation('other', { ...next, fallback: elsewhere }).calendarMeetings,
  ).toEqual([])
})

test('public facts are looked up again, and kept for the next meeting with the same people', async () => {
  const url = 'https://contoso.example/mara'
  const found = makeEvidence('web-1', {
    kind: 'public',
    url,
    opaqueReference: 'web:1',
    excerpt: 'Mara & Co lead R&D',
  })
  // The reference names no run, so only the page itself can prove this, and it doesn't exist yet.
  expect(await collector.resolve(found)).toBeNull()
  // Entities and tags have to be resolved before the excerpt can match.
  pages[url] = '<p>Mara &amp; Co<br> lead R&amp;D'
  const proven = await collector.resolve(found)
  expect(proven).toMatchObject({ excerpt: 'Mara & Co lead R&D' })

  await collector.rememberResearch(['Jörg Müller (CFO)', 'mara@contoso.example'], [proven!])
  const [kept] = (await collect()).evidence.filter(({ kind }) => kind === 'public')
  expect(kept).toMatchObject({ excerpt: proven!.excerpt, url })
  expect(kept!.label).toContain('jörg müller cfo, mara@contoso.example')
  // An item from the cache is recognised by its reference and not stored again, or each use would
  // prolong its life.
  await collector.rememberResearch(['Somebody'], [kept!])
  // Research lasts 14 days, and at exactly that age it is no longer fresh.
  clock.sleep(14 * 86_400_000)
  expect((await collect()).evidence.filter(({ kind }) => kind === 'public')).toEqual([])
})

test('a connector that has failed twice rests for a minute, for the briefing alone', async () => {
  // Looked up at every call, so changing this variable moves the same run in or out of the
  // briefing's work.
  let scope: string | undefined = 'morning'
  const cooldown = new ConnectorCooldown({ clock, scopeOf: () => scope })
  const read = readOf(gmail)
  const fail = (code: SourceFailureCode) => cooldown.readFailed(read, { code })
  fail('unavailable')
  expect(cooldown.admitRead(read)).toBe(true)
  fail('unavailable')
  expect(cooldown.admitRead(read)).toBe(false)
  await clock.advance(59_000)
  expect(cooldown.admitRead(read)).toBe(false)
  // This refusal must not count: it would restart the minute at 59 seconds, and the read one
  // second later would still be held back.
  fail('run-limit')
  await clock.advance(1000)
  expect(cooldown.admitRead(read)).toBe(true)
  // The count isn't reset by the rest, so this third failure alone starts another minute. The
  // reads below are admitted for other reasons: the mode, the missing scope, and a success that
  // clears the count.
  fail('unavailable')
  expect(cooldown.admitRead(readOf(gmail, {}, 'account-identity'))).toBe(true)
  scope = undefined
  expect(cooldown.admitRead(read)).toBe(true)
  scope = 'morning'
  cooldown.readSucceeded(read)
  expect(cooldown.admitRead(read)).toBe(true)
})
