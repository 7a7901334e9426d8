/*
 * Plays whole briefing runs through with scripted model answers and with mail, calendars, web
 * pages and a clock that the tests set, then checks what was saved. Tests begin with `open` or
 * `openBriefings`, change that world or replace a script, and call `run`, `turn` or `generate`.
 * They compare the stored briefing with the reported outcome and often with the number of model
 * calls, since work done twice counts as a failure too. A `turn` may come back with a
 * continuation, which the next turn has to be given.
 */
import { expect, test } from 'vitest'
import {
  checkMail,
  repairBrief,
  researchMeeting,
  selectMeetings,
} from '../../../test/agents/model/briefingHabits.ts'
import { changeMailbox } from '../../../test/agents/sources/mailbox.ts'
import { openBriefings, userAddress } from '../../../test/support/openBriefings.ts'
import type { RoutineHandlerRequest } from '../../routines/handlers/RoutineHandler.ts'
import { customInstructionsFile } from '../../shared/memory/workspaceLayout.ts'
import type { BriefingSnapshot } from '../../shared/records/briefing.ts'
import type { RoutineContinuation } from '../../shared/records/routineProgress.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'

/**
 * The time stands in the text as well, so a brief that quotes the mail shows which of two mails
 * from the same guest it used.
 */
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
    // The first guest gets 10:00, the second 11:00, so the order of the guests is the order of the
    // day. Two-digit hours last for fourteen guests, up to 23:00.
    const hour = String(10 + index)
    briefings.calendars.add(guest, `${date}T${hour}:00:00Z`, [`${guest}@client.example`])
  }
  return briefings
}

const titles = (briefing: BriefingSnapshot | null) => briefing?.meetings.map(({ title }) => title)
/**
 * Gives texts like "ada: ready". A meeting without preparation reads "ada: undefined" and so fails
 * a comparison instead of vanishing from it.
 */
const states = (briefing: BriefingSnapshot | null) =>
  briefing?.meetings.map(({ title, preparation }) => `${title}: ${preparation?.status}`)

/** By meeting. */
const mailsOf = ({ meetings, evidence }: BriefingSnapshot) =>
  meetings.map(({ evidenceIds }) =>
    evidence
      .filter(({ evidenceId, kind }) => kind === 'mail' && evidenceIds.includes(evidenceId))
      .map(({ excerpt }) => excerpt),
  )

test('a full day is prepared over several turns, each meeting researched once, with its own sources', async () => {
  const guests = ['ada', 'ben', 'clara', 'david', 'eva']
  const { calendars, model, run, store, changes } = await open(guests)
  // Nobody from client.example attends, so this meeting must appear neither among the researched
  // ones nor in the titles.
  calendars.add('Team', `${today}T08:00:00Z`, ['emma@birkholm.example'])
  // May 7 is the last of the seven days that start with May 1. A run without targets must reach
  // it, which makes 5 + 1 = 6 prepared briefs.
  calendars.add('Next week', '2030-05-07T08:00:00Z', ['ada@client.example'])

  const { outcome, failedTargetIds, summary } = await run()
  expect([outcome, failedTargetIds]).toEqual(['completed', []])
  expect(summary).toBe('7 daily briefings checked; 0 meeting briefs reused, 6 prepared.')
  expect(model.researched()).toEqual([...guests, 'Next week'])
  // Repeated changes fall together in the set; what is left matches the seven dates.
  expect(new Set(changes).size).toBe(7)
  const briefing = (await store.read(today))!
  expect(titles(briefing)).toEqual(guests)
  for (const [index, { evidenceIds, briefMarkdown }] of briefing.meetings.entries()) {
    const cited = briefing.evidence.filter(({ evidenceId }) => evidenceIds.includes(evidenceId))
    // `others` must be empty: a brief that also cites the mail of another guest's meeting fails
    // here.
    const [mail, ...others] = cited.filter(({ kind }) => kind === 'mail')
    expect([mail?.excerpt, others]).toEqual([mailOf(guests[index]!).text, []])
    expect(briefMarkdown).toContain(`[${mail!.evidenceId}]`)
  }
  // The draft stands in only while a briefing is being made, so a completed date must not keep
  // one.
  expect(await store.readDraft(today)).toBeNull()
})

test('the next morning only looks for new mail, and prepares anew what it changes', async () => {
  // The meetings are on the second day, so the first run prepares them ahead and the second run
  // meets them on their own day.
  const { clock, model, run, store } = await open(['ada', 'ben'], tomorrow)
  await run()
  expect(model.count('research')).toBe(2)
  const [before] = (await store.read(tomorrow))!.meetings
  clock.sleep(24 * 3_600_000)
  const mailbox = { service: 'gmail' as const, address: userAddress }
  // Only ben gets new mail, dated between the two runs. Ada's brief therefore has to be reused and
  // ben's written again.
  changeMailbox(model.world, mailbox, (mails) => mails.push(mailOf('ben', `${today}T20:00:00Z`)))
  const { outcome, summary } = await run()
  expect([outcome, summary]).toEqual([
    'completed',
    '7 daily briefings checked; 1 meeting briefs reused, 1 prepared.',
  ])
  expect(model.researched()).toEqual(['ada', 'ben', 'ben'])
  const [ada, ben] = (await store.read(tomorrow))!.meetings
  expect(ada).toMatchObject({ briefMarkdown: before!.briefMarkdown })
  // A reused brief keeps its text, but the time of its check moves on to the second run.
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
  // Takes out the first event, ada, from the calendar that still answers. Its absence there counts
  // as a cancellation, while Museum is missing merely because its account fails.
  calendars.events.splice(0, 1)
  calendars.accounts.museum.failure = { code: 'authentication' }
  // Emptied so that the next check sees the reads of the second run alone.
  calendars.reads.length = 0
  const failed = await run({ targetIds: [today] })
  const briefing = await store.read(today)
  // Ada is gone and ben is untouched. Museum is kept from the saved briefing but marked for
  // another try, as its calendar could not confirm it.
  expect(states(briefing)).toEqual(['ben: ready', 'Museum: retry'])
  expect(briefing?.coverage.missingSources).toHaveLength(1)
  expect(failed).toMatchObject({ outcome: 'partial' })
  expect(calendars.reads).toEqual(['work', 'museum'])

  // After the sign-in only this calendar is read again.
  delete calendars.accounts.museum.failure
  calendars.reads.length = 0
  // The failed targets can mix plain dates with ids of calendar accounts; the prefix picks out the
  // one that stands for the failing calendar.
  const target = failed.failedTargetIds.find((id) => id.startsWith('calendar-account'))!
  expect(await run({ targetIds: [target] })).toMatchObject({ outcome: 'completed' })
  expect(calendars.reads).toEqual(['museum'])
  expect(states(await store.read(today))).toEqual(['ben: ready', 'Museum: ready'])
})

test('a crash at any step costs at most the research under way', async () => {
  const guests = ['ada', 'ben', 'clara']
  const killed = new Error('killed')
  let isOver = false
  // Dies at the 1st check, then at the 14th, the 27th and so on. The loop ends with the first step
  // that is larger than the number of checks in a whole turn, because that turn survives.
  for (let step = 1; !isOver; step += 13) {
    const { model, store, turn, restart } = await open(guests)
    let left = step
    let isDead = false
    const commitGuard = {
      async assertCurrent() {
        left -= 1
        // Once dead, it stays dead: later checks throw as well, so no cleanup or retry in the same
        // turn can still write behind the guard.
        isDead ||= left === 0
        if (isDead) throw killed
      },
    }
    const execution = { commitGuard } as unknown as RoutineHandlerRequest['execution']
    // The kill may come out as a rejection or be turned into a result. Neither matters here, just
    // what has been saved by then.
    await turn({ targetIds: [today], execution }).catch(() => {})
    isOver = !isDead
    restart()
    let continuation: RoutineContinuation | undefined
    // These turns carry no guard, so they run through. The continuation is passed along until a
    // turn returns none.
    do {
      const result = await turn({ targetIds: [today], ...(continuation && { continuation }) })
      continuation = result.continuation
    } while (continuation)
    const briefing = await store.read(today)
    // The step is compared with itself so that a failing check shows at which step the crash was.
    expect([step, states(briefing)]).toEqual([step, guests.map((guest) => `${guest}: ready`)])
    expect(mailsOf(briefing!)).toEqual(guests.map((guest) => [mailOf(guest).text]))
    // Three guests allow four calls: one for each, and one more for the research that the crash
    // cut off.
    expect(model.count('research')).toBeLessThanOrEqual(guests.length + 1)
  }
})

test('a source that nothing proves is named to the model, which writes the brief without it', async () => {
  const { model, pages, run, store } = await open(['ada'])
  // The page carries markup inside the sentence, while the excerpt below is plain text. The
  // excerpt must still be found in it. No page is set up for "gone".
  pages['https://client.example/ada'] = '<p>Ada leads the <b>research</b>.</p>'
  model.scripts.research = async (given) => {
    const answer = JSON.parse(await researchMeeting(given))
    for (const [evidenceId, path, excerpt] of [
      ['page', 'ada', 'Ada leads the research.'],
      ['gone', 'gone', 'Ada won a prize.'],
    ]) {
      const [mail] = answer.additionalEvidence
      // Ada's address leads to the page above, the other one to nothing, so the claim about the
      // prize has no proof.
      const url = `https://client.example/${path}`
      const page = { evidenceId, excerpt, url, kind: 'public', opaqueReference: `web:${path}` }
      // The mail serves as a template for the remaining fields; those of the page replace its own.
      answer.additionalEvidence.push({ ...mail, ...page })
      answer.meetings[0].briefMarkdown += `\n- ${excerpt} [${evidenceId}]`
    }
    // Without this list, the citations in the text are all that links the brief to its sources.
    delete answer.meetings[0].evidenceIds
    // Talk around the JSON must not spoil the answer: the brief still has to end as ready.
    return `Here is the brief:\n${JSON.stringify(answer)}\nAnything else?`
  }
  await run({ targetIds: [today] })
  const [brief] = (await store.read(today))!.meetings
  expect(brief!.briefMarkdown).toContain('Ada leads the research. [page]')
  expect(brief!.briefMarkdown).not.toContain('prize')
  expect(brief).toMatchObject({ preparation: { status: 'ready' } })
  // One repair takes the unproven claim out; the research is not repeated for it.
  expect([model.count('research'), model.count('repair')]).toEqual([1, 1])
})

test('people are called by their names, and the memory knows them by these, too', async () => {
  // Ada's note can be found by the name that the calendar gives. Ben's has to be found by its
  // address, which is written with capitals here and without them in the calendar.
  const { calendars, model, run, store } = await openBriefings([], {
    'People/Ada Lund.md': 'Plays chess.',
    'People/Ben Ortiz.md': '---\ntype: person\nemail: Ben@Client.example\n---\n\nSails.',
  })
  const [ada, ben, clara] = ['ada', 'ben', 'clara'].map((guest) => `${guest}@client.example`)
  calendars.add('Offer', `${today}T10:00:00Z`, [ada!, ben!, clara!], {
    attendeeNames: { [ada!]: 'Ada Lund' },
  })
  await run({ targetIds: [today] })
  const [meeting] = (await store.read(today))!.meetings
  // Nobody knows a name for clara, so she has no entry, and the brief shows her address instead.
  expect(meeting!.attendeeNames).toEqual({ [ada!]: 'Ada Lund', [ben!]: 'Ben Ortiz' })
  expect(meeting!.briefMarkdown).toContain(`Ada Lund, Ben Ortiz, ${clara} [`)
  // Either order will do, and the `s` flag lets the dots run across line breaks between the two
  // notes.
  expect(model.requests.at(-1)!.prompt).toMatch(/Plays chess.*Sails|Sails.*Plays chess/s)
})

test('another style has the briefs written anew, without any research', async () => {
  const { model, run, store, write } = await open(['ada'])
  await run({ targetIds: [today] })
  await write(`Instructions/${customInstructionsFile}`, 'Always answer in rhymes.')
  // The changed wording proves that the second brief came from a repair call and not from the
  // saved one.
  model.scripts.repair = async (given) =>
    String(repairBrief(given)).replace('What was said last', 'In rhymes')
  await run({ targetIds: [today] })
  expect((await store.read(today))!.meetings[0]!.briefMarkdown).toContain('In rhymes')
  // Both counts cover the two runs together: the research belongs to the first, the rewriting to
  // the second.
  expect([model.count('research'), model.count('repair')]).toEqual([1, 1])
})

test('a meeting whose research fails is there with what is known, and is tried again', async () => {
  const { model, calendars, run, store } = await open(['ada', 'ben'])
  model.scripts.research = (given) => {
    // Fails for ada's prompt alone, so that ben shows whether one failure holds up the other
    // meetings.
    if (given.prompt.includes('"title":"ada"')) throw new Error('The provider has stopped.')
    return researchMeeting(given)
  }
  const { outcome, problem } = await run({ targetIds: [today] })
  expect([outcome, problem?.automaticRetry]).toEqual(['partial', true])
  expect(states(await store.read(today))).toEqual(['ada: retry', 'ben: ready'])

  // With the script gone, the usual model behaviour is back.
  delete model.scripts.research
  expect(await run({ targetIds: [today] })).toMatchObject({ outcome: 'completed' })
  // Kept from before the move, to be compared with what is shown after the failed attempt.
  const [ada] = (await store.read(today))!.meetings
  // A moved meeting needs a new brief; until there is one, the earlier one stays.
  calendars.events[0]!.start = `${today}T10:15:00Z`
  model.scripts.research = () => {
    throw new Error('The provider has stopped.')
  }
  await run({ targetIds: [today] })
  // The new start is taken over at once, though the text is still the old one. `contentReady` says
  // that there is a brief to show while the status asks for another try.
  expect((await store.read(today))!.meetings[0]).toMatchObject({
    startsAt: `${today}T10:15:00Z`,
    briefMarkdown: ada!.briefMarkdown,
    preparation: { status: 'retry', contentReady: true },
  })
})

test('who lands in another time zone during the run gets the days of that zone', async () => {
  const { model, calendars, run, store } = await open(['ada'])
  // Changes the zone while the run is already under way, then removes itself so that the next
  // selection goes the usual way.
  model.scripts.selection = (given) => {
    calendars.timezone = 'Asia/Tokyo'
    delete model.scripts.selection
    return selectMeetings(given)
  }
  expect(await run()).toMatchObject({ outcome: 'completed', failedTargetIds: [] })
  expect(await store.read(today)).toMatchObject({ timezone: 'Asia/Tokyo' })
})

test('mail that a run could not go through is gone through in smaller pieces', async () => {
  const { clock, model, run, turn, store } = await open(['ada', 'ben'])
  await run({ targetIds: [today] })
  // These three hours are the span of mail that the next run has to check for both meetings.
  clock.sleep(3 * 3_600_000)
  model.scripts.freshness = async (given) => {
    const answer = JSON.parse(await checkMail(given))
    // The answer is well formed but admits that mail was left out, so neither brief may pass as
    // checked.
    return JSON.stringify({ ...answer, complete: false })
  }
  expect(await run({ targetIds: [today] })).toMatchObject({ outcome: 'partial' })
  expect(states(await store.read(today))).toEqual(['ada: retry', 'ben: retry'])
  const before = model.count('freshness')
  expect(before).toBe(1)
  // The same run goes on: one meeting and one hour at a time, at most eight a turn.
  delete model.scripts.freshness
  expect(await turn({ targetIds: [today] })).toMatchObject({ outcome: 'completed' })
  // Two meetings times three hours make six checks, which fit into the eight of one turn.
  expect(model.count('freshness') - before).toBe(6)
  expect(states(await store.read(today))).toEqual(['ada: ready', 'ben: ready'])
})

test('a finished answer is published without the AI, and nothing else is', async () => {
  const { model, turn, restart, store, stages } = await open(['ada'])
  const localOnly = { execution: { localOnly: true } as RoutineHandlerRequest['execution'] }
  const request = { targetIds: [today], ...localOnly }
  // Nothing has been answered yet, so a turn without the provider has nothing to publish and must
  // refuse.
  await expect(turn(request)).rejects.toThrow('requires provider access')
  // The application ends when the answer is saved, before the brief is.
  const { writeDraft } = store
  // Fails the first write that comes after the model's answer has been stored as a stage.
  store.writeDraft = () => Promise.reject(new Error('killed'))
  await turn({ targetIds: [today] })
  expect([...stages.values()].some((stage) => stage.includes('"output"'))).toBe(true)
  // `writeDraft` finds its path through `this`, hence the binding when it is put back.
  store.writeDraft = writeDraft.bind(store)
  restart()
  expect(await turn(request)).toMatchObject({ outcome: 'completed' })
  expect(states(await store.read(today))).toEqual(['ada: ready'])
  // Still one call: the second turn took the answer from the stage.
  expect(model.count('research')).toBe(1)
})

test('a turn without enough time leaves the date to the next one, and days that are over are let go', async () => {
  const { clock, model, turn } = await open(['ada'])
  // Too little time even for the selection: the date is handed on and the model is not asked at
  // all.
  const { outcome, continuation } = await turn({ targetIds: [today] }, 80)
  expect([outcome, continuation?.targetIds]).toEqual(['yielded', [today]])
  expect(model.requests).toEqual([])
  // There is room for the selection, but for no research.
  expect(await turn({ targetIds: [today] }, 240)).toMatchObject({ outcome: 'yielded' })
  expect([model.count('selection'), model.count('research')]).toEqual([1, 0])
  clock.sleep(24 * 3_600_000)
  // The span ends on the day that has now begun, so this target is over together with the date
  // next to it.
  const target = `calendar-account:${today}:${tomorrow}:${'a'.repeat(64)}`
  expect(await turn({ targetIds: [today, target] })).toMatchObject({
    outcome: 'completed',
    summary: 'No eligible current briefing dates remain; saved briefings were kept.',
  })
  // A span that starts and ends on the same date is malformed. It must be refused, not quietly
  // dropped as expired.
  const invalid = `calendar-account:${today}:${today}:${'a'.repeat(64)}`
  await expect(turn({ targetIds: [invalid] })).rejects.toThrow('Invalid Briefing calendar recovery')
})

test('a briefing that no routine makes is made in one call, and a second one goes on with it', async () => {
  const guests = ['ada', 'ben', 'clara']
  const { model, generate, store } = await open(guests)
  // Used for both calls unchanged: with `rebuild` off, the second keeps the finished meetings.
  const request = {
    localDate: today,
    rebuild: false,
    runProfile: defaultRunProfile('anthropic'),
    signal: new AbortController().signal,
  }
  model.scripts.research = (given) => {
    if (given.prompt.includes('"title":"ben"')) throw new Error('The provider has stopped.')
    return researchMeeting(given)
  }
  expect(await generate(request)).toMatchObject({ analysisRetryRequired: true })
  expect(states(await store.read(today))).toEqual(['ada: ready', 'ben: retry', 'clara: ready'])

  delete model.scripts.research
  const { snapshot, analysisRetryRequired } = await generate(request)
  expect([states(snapshot), analysisRetryRequired]).toEqual([
    guests.map((guest) => `${guest}: ready`),
    false,
  ])
  expect(mailsOf(snapshot)).toEqual(guests.map((guest) => [mailOf(guest).text]))
  // Sorted, because the order of the calls doesn't matter here. Only ben, who failed at first, may
  // appear twice.
  expect(model.researched().sort()).toEqual(['ada', 'ben', 'ben', 'clara'])
  expect(await store.read(today)).toEqual(snapshot)
  expect(await store.readDraft(today)).toBeNull()
})
