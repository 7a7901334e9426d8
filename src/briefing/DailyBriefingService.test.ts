/*
 * Checks which days a briefing may cover, what of it is shown and what is kept, against a real
 * `BriefingStore` in a new folder for each test. The service reads the latest run, the time zone
 * and the calendars through functions, so a test can change those variables after the service is
 * built. The test clock starts at 08:00 UTC on 2030-05-01. `readCalendar` sets what the calendar
 * says now, to be held against a briefing written to the store.
 */
import { readdir, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { makeBrief, makeBriefing, makeEvidence } from '../../test/support/briefings.ts'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import { TestClock } from '../../test/support/TestClock.ts'
import {
  type CalendarStateFile,
  calendarAccountStateSchema,
  defaultCalendarState,
} from '../shared/records/calendar.ts'
import { DailyBriefingService, type LatestRun } from './DailyBriefingService.ts'
import { BriefingStore } from './storage/BriefingStore.ts'

let store: BriefingStore
let service: DailyBriefingService
let latest: LatestRun | null
let timezone: string
let calendars: CalendarStateFile
let clock: TestClock
beforeEach(async () => {
  store = new BriefingStore(await makeTestFolder())
  clock = new TestClock('2030-05-01T08:00:00Z')
  latest = null
  timezone = 'UTC'
  // `readCalendar` writes into this object, so each test needs its own.
  calendars = defaultCalendarState()
  const latestRun = async () => latest
  service = new DailyBriefingService({
    store,
    clock,
    latestRun,
    timezone: () => timezone,
    // Account `home` in a later test is closed because it isn't in this set.
    readableCalendars: async () => new Set(['work']),
    calendars: async () => calendars,
    // These tests only look at what is saved.
    evidence: undefined as never,
    generator: undefined as never,
  })
})

const run = (state: LatestRun['state']) => ({ occurrenceId: 'run', state })

test('a briefing covers today and six more days, and is kept for 90', async () => {
  const dates = await service.targetDates()
  expect([dates.length, dates[0], dates.at(-1)]).toEqual([7, '2030-05-01', '2030-05-07'])
  // Of the days asked for, those beyond 7 May drop out without an error.
  expect(await service.targetDates(['2030-05-09', '2030-05-03'])).toEqual(['2030-05-03'])

  expect(await service.get('2030-05-07')).toMatchObject({ message: null, canRefresh: true })
  // Today counts among the 90 days: 1 February lies 89 days back and can still be read, 31 January
  // lies 90 back and is refused.
  expect(await service.get('2030-02-01')).toMatchObject({
    message: 'No briefing was generated for this day.',
    readOnly: true,
  })
  await expect(service.get('2030-05-08')).rejects.toThrow('the next seven days')
  await expect(service.get('2030-01-31')).rejects.toThrow('90 days of saved history')
  await expect(service.get('2030-02-30')).rejects.toThrow('Invalid briefing date')
  await expect(service.get('../secrets')).rejects.toThrow('Invalid briefing date')
})

test('while a run prepares a day, the earlier briefs stay beside the new ones', async () => {
  const mail = (text: string) =>
    makeEvidence('mail-1', { kind: 'mail', excerpt: text, opaqueReference: `connector:${text}:x` })
  // The mail is cited alone and in a shared bracket, so a renaming has to reach both forms.
  const cites = (name: string) => ({
    briefMarkdown: `Known from her mail [mail-1] and the calendar [calendar-${name}, mail-1].`,
    evidenceIds: [`calendar-${name}`, 'mail-1'],
  })
  const old = [makeEvidence('calendar-board'), makeEvidence('calendar-client'), mail('old')]
  await store.write(
    makeBriefing([makeBrief('board'), makeBrief('client', cites('client'))], { evidence: old }),
  )
  await store.writeDraft(
    makeBriefing([makeBrief('board', { ...cites('board'), summary: 'New.' })], {
      evidence: [makeEvidence('calendar-board'), mail('new')],
      sourceCutoff: '2030-05-01T07:00:00.000Z',
      status: 'partial',
    }),
  )
  // Without a run in progress the draft stays unseen.
  expect((await service.get('2030-05-01')).snapshot?.meetings[0]?.summary).toBe(
    'Why board matters.',
  )

  latest = run('running')
  const { snapshot } = await service.get('2030-05-01')
  // Board comes from the draft; the client meeting, which the draft lacks, comes from the stored
  // briefing.
  const [board, client] = snapshot!.meetings
  expect(board).toMatchObject({ summary: 'New.', evidenceIds: ['calendar-board', 'mail-1'] })
  // Two researches have given the same name to different mails.
  const [, renamed] = client!.evidenceIds as [string, string]
  expect(client!.briefMarkdown).toBe(
    `Known from her mail [${renamed}] and the calendar [calendar-client, ${renamed}].`,
  )
  // The draft's mail keeps the name `mail-1` and the stored one gets a new name, so each brief
  // still leads to the text it was written from.
  expect((await service.evidenceDetail('2030-05-01', renamed)).excerpt).toBe('old')
  expect((await service.evidenceDetail('2030-05-01', 'mail-1')).excerpt).toBe('new')
  // The window names what it has shown by its revision.
  expect((await service.get('2030-05-01')).snapshot?.revision).toBe(snapshot!.revision)
  await expect(service.evidenceDetail('2030-05-01', 'mail-2')).rejects.toThrow('not found')
})

test('a briefing without the meetings of a closed calendar is known not to be whole', async () => {
  const closed = makeBrief('client', { calendarSource: { accountId: 'home', calendarId: 'all' } })
  for (const { meetings, isWhole } of [
    { meetings: [makeBrief('board')], isWhole: true },
    { meetings: [makeBrief('board'), closed], isWhole: false },
  ]) {
    await store.write(makeBriefing(meetings))
    const { snapshot } = await service.get('2030-05-01')
    expect(snapshot!.meetings.map(({ meetingId }) => meetingId)).toEqual(['meeting-board'])
    // The snapshot shows one meeting in both cases, so counting what is shown wouldn't tell them
    // apart.
    expect(await service.isWhole(snapshot!)).toBe(isWhole)
  }
})

interface CalendarRead {
  readAt?: string
  isPart?: boolean
}

/** What the calendar has now. */
interface Event {
  start: string
  day?: string
  id?: string
}

/**
 * Replaces all that is known of the `work` account. Every event ends at 18:00 on its day, and
 * `isPart` marks the read as incomplete.
 */
function readCalendar(events: Event[], { readAt = '07:00', isPart }: CalendarRead = {}) {
  const coverage = {
    range: { from: '2030-04-28', to: '2030-06-09' },
    timezone: 'UTC',
    refreshedAt: `2030-05-01T${readAt}:00.000Z`,
    complete: !isPart,
  }
  calendars.accounts.key = calendarAccountStateSchema.parse({
    accountId: 'work',
    identityKey: 'key',
    lastAttemptAt: null,
    issue: null,
    coverage: [coverage],
    events: events.map(({ start, day = '01', id = 'board' }) => ({
      eventKey: id,
      accountId: 'work',
      calendarId: 'primary',
      providerEventId: id,
      title: 'Meeting board',
      allDay: false,
      start: `2030-05-${day}T${start}:00Z`,
      end: `2030-05-${day}T18:00:00Z`,
      timezone: 'UTC',
      location: null,
      attendees: [],
      joinUrl: null,
      openUrl: null,
      recurring: false,
    })),
  })
}

interface Change extends CalendarRead {
  name: string
  event?: Event
  /** When the briefing says that it begins. */
  shown: string[]
}

// A read that is complete and recent enough decides: no match removes the meeting, a match on the
// same day moves it. An event with another id but the same title and start still counts as the
// meeting. A read at 05:59 is too early to change the briefing, the default of 07:00 isn't.
test.each<Change>([
  { name: 'that was cancelled is gone', shown: [] },
  { name: 'that was moved begins then', event: { start: '11:30' }, shown: ['11:30'] },
  { name: 'of another day is gone', event: { start: '11:30', day: '02' }, shown: [] },
  { name: 'with another id stays', event: { start: '09:00', id: 'b' }, shown: ['09:00'] },
  { name: 'stays until its calendar is read', readAt: '05:59', shown: ['09:00'] },
  { name: 'stays while its calendar is half read', isPart: true, shown: ['09:00'] },
])('a prepared meeting $name', async ({ event, shown, ...read }) => {
  await store.write(makeBriefing([makeBrief('board')]))
  readCalendar(event ? [event] : [], read)
  const { snapshot } = await service.get('2030-05-01')
  expect(snapshot!.meetings.map(({ startsAt }) => startsAt.slice(11, 16))).toEqual(shown)
  // A meeting that the calendar no longer has is not a gap, so the briefing stays whole.
  expect(await service.isWhole(snapshot!)).toBe(true)
})

test('each prepared meeting of a series has the time of its own occurrence', async () => {
  const later = { meetingId: 'later', startsAt: '2030-05-01T15:00:00Z' }
  await store.write(makeBriefing([makeBrief('board'), makeBrief('board', later)]))
  // Both occurrences share the id `board`, so the id alone can't pair them. The 09:00 meeting
  // keeps its time and the one prepared for 15:00 takes 16:00.
  readCalendar([{ start: '09:00' }, { start: '16:00' }])
  const { snapshot } = await service.get('2030-05-01')
  expect(snapshot!.meetings).toMatchObject([
    {
      meetingId: 'meeting-board',
      startsAt: '2030-05-01T09:00:00Z',
      endsAt: '2030-05-01T18:00:00Z',
    },
    { meetingId: 'later', startsAt: '2030-05-01T16:00:00Z' },
  ])
})

test.each([
  { when: 'is a day old', hours: 22, freshness: 'stale' },
  { when: 'is younger', hours: 21, freshness: 'current' },
  { when: 'was made in another time zone', hours: 0, zone: 'Asia/Tokyo', freshness: 'stale' },
  { when: 'is about yesterday', hours: 50, freshness: 'current' },
])('a briefing that $when is $freshness', async ({ hours, zone = 'UTC', freshness }) => {
  const localDate = '2030-05-02'
  await store.write(makeBriefing([], { localDate }))
  // The clock then reads 06:00 on 2 May after 22 hours and 05:00 after 21, the two sides of the
  // one-day limit. After 50 hours it is 3 May, and the briefing of a past day is current despite
  // its age.
  clock.sleep(hours * 3_600_000)
  timezone = zone
  expect((await service.get(localDate)).freshness).toBe(freshness)
})

test('a day without a briefing says why', async () => {
  latest = run('running')
  expect((await service.get('2030-05-02')).message).toBe('Briefing is being prepared.')
  // A run that ended in part and left no briefing for this day is told as a failure.
  latest = run('partial')
  expect((await service.get('2030-05-02')).message).toBe("Briefing couldn't be prepared.")
})

test('what is damaged, foreign or too old goes, and nothing else', async () => {
  const place = store.pathFor('2030-05-01')
  await store.write(makeBriefing([]))
  await store.write(makeBriefing([], { localDate: '2030-01-31' }))
  await store.writeDraft(makeBriefing([], { localDate: '2030-01-31' }))
  await store.write(makeBriefing([], { localDate: '2030-02-01' }))
  const leftover = (name: string) => join(dirname(place), `2030-05-01.json.tmp-${name}`)
  await writeFile(leftover('old'), '')
  // Time zero makes this leftover old. The other keeps the time of its writing and must stay.
  await utimes(leftover('old'), 0, 0)
  await writeFile(leftover('new'), '')
  await service.maintainRetention()
  expect((await readdir(dirname(place))).sort()).toEqual([
    '2030-02-01.json',
    '2030-05-01.json',
    '2030-05-01.json.tmp-new',
    'staging',
  ])
  expect(await readdir(join(dirname(place), 'staging'))).toEqual([])

  // A sound briefing of 2 May under the name of 1 May is foreign, and reads as none.
  await writeFile(place, JSON.stringify(makeBriefing([], { localDate: '2030-05-02' })))
  expect(await store.read('2030-05-01')).toBeNull()
  await writeFile(place, '{"half')
  expect(await service.get('2030-05-01')).toMatchObject({ snapshot: null, freshness: 'missing' })
  // The brief cites `calendar-a`; with the evidence emptied nothing backs it, so the store refuses
  // to write.
  const unproven = { ...makeBriefing([makeBrief('a')]), evidence: [] }
  await expect(store.write(unproven)).rejects.toThrow('Unknown briefing evidence: calendar-a')
})
