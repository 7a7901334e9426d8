/*
 * Runs the priorities from end to end with a real note on disk and a replaceable world of sources,
 * tasks, calendar and briefing. A test changes `world`, `clock` or `model`, lets a `turn` run, and
 * then looks at the saved picture, the number of questions asked or the proof of the result. The
 * order of steps matters, since most tests build on what an earlier turn has saved.
 */
import { appendFile, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeBrief, makeBriefing } from '../../test/support/briefings.ts'
import { makePriorities } from '../../test/support/makePriorities.ts'
import { openMemory } from '../../test/support/openMemory.ts'
import type { CalendarSnapshot } from '../shared/records/calendar.ts'
import type { PictureEvidence } from '../shared/records/workingPicture.ts'
import type { ReceiptClaim } from '../supervision/completion/CompletionVerifier.ts'

async function openPriorities() {
  const opened = await openMemory()
  return { ...opened, ...makePriorities(opened.memory) }
}

/**
 * The default text asks for a decision, and the tests expect it to become a finding titled with
 * the id. The revision depends on the id alone, so another text doesn't change it.
 */
const source = (
  id: string,
  text = `Could you decide about ${id} by tomorrow?`,
): PictureEvidence => ({
  id,
  sourceId: id,
  kind: 'document',
  title: id,
  text,
  revision: `${id} 1`,
})
/** A calendar with one meeting, which is another one with another fingerprint. */
function boardMeeting(freshness: 'current' | 'stale', contextFingerprint = 'f'.repeat(64)) {
  const event = {
    eventKey: 'board',
    accountId: 'work',
    title: 'Board meeting: Odense, second shift',
    start: '2030-05-04T09:00:00Z',
    end: '2030-05-04T10:00:00Z',
    attendees: [],
    location: null,
    contextFingerprint,
  }
  const accounts = [{ accountId: 'work', freshness, refreshedAt: '2030-05-01T07:55:00Z' }]
  // The cast stands for the calendar fields that these tests leave out.
  return { accounts, events: [event] } as unknown as CalendarSnapshot
}
const titles = (picture: { priorities: { title: string }[] } | null) =>
  picture?.priorities.map(({ title }) => title)

test('the note keeps what the user writes into it, and a record beyond repair makes room', async () => {
  const { picture, memory, root } = await openPriorities()
  // The context holds a line that looks like a heading, which must come through the later saves
  // exactly once.
  await picture.addContext('I lead a firm.\n\n# Not a heading of the note\n')
  const { path } = await memory.read('tav-working-picture')
  const file = join(root, 'vault', path)
  await appendFile(file, '\n\nMy own line\n\n- and another\n')
  for (const title of ['Ship it', 'Hire Tom', 'Call Eva'])
    await picture.addPriority({ title, nextAction: `${title} today` })
  // Stating the same priority again is no error, even with all three places taken. Only a new
  // title is refused.
  const again = { title: 'Ship it', nextAction: 'Ship it today' }
  expect((await picture.addPriority(again)).priorities).toHaveLength(3)
  await expect(picture.addPriority({ ...again, title: 'Fourth' })).rejects.toThrow(
    'already has three',
  )
  const { markdown } = await memory.read('tav-working-picture')
  // Several saves have rewritten the note since the line was added, so a count of one shows that
  // it was neither lost nor doubled.
  expect(markdown.match(/My own line\n\n- and another/g)).toHaveLength(1)
  expect(markdown.match(/Not a heading/g)).toHaveLength(1)

  // The value is no longer a boolean, so the record can't be read. Setting the responsibilities
  // must still work, as it is the way out for the user.
  await writeFile(file, (await readFile(file, 'utf8')).replace('stale: true', 'stale: perhaps'))
  await expect(picture.read()).rejects.toThrow('need repair')
  expect(await picture.setResponsibilities('New')).toMatchObject({ responsibilities: 'New' })
  await memory.trash('tav-working-picture', (await picture.read())!.revision)
  expect(await picture.read()).toBeNull()
  expect(await picture.addContext('Anew')).toMatchObject({ responsibilities: 'Anew' })
})

test('the AI is asked only when something has changed, and goes on where a turn has ended', async () => {
  const { picture, refresh, world, questions, turn, clock } = await openPriorities()
  expect(await refresh.pending()).toBeNull()
  // Somebody may ask for them before there are any.
  expect(await turn()).toMatchObject({ outcome: 'completed', counts: { priorities: 0 } })
  // Without evidence the fixed question is saved and the model is not asked.
  expect(questions).toEqual([])
  await picture.invalidate()
  world.sources = Array.from({ length: 25 }, (_, index) =>
    source(`${index}`, `Nothing in ${index}.`),
  )
  // Only the last of 25 sources holds a finding. At two a page, that is the thirteenth page, one
  // more than a turn reads.
  world.sources[24] = source('Odense')
  Object.assign(world, { pageSize: 2 })
  const due = await refresh.pending()
  expect(due).toMatch(/^[a-f0-9]{64}$/)
  // Twelve pages without a finding are enough for one turn.
  expect(await turn()).toMatchObject({ outcome: 'yielded', continuation: { batch: 1 } })
  expect(await turn()).toMatchObject({ outcome: 'completed', counts: { priorities: 1 } })
  // Twelve questions in the first turn and one in the second, which started at the saved offset.
  expect(questions).toHaveLength(13)
  expect(await refresh.pending()).toBeNull()
  // Nothing has changed, so both turns find the saved input digest and ask nothing.
  await Promise.all([turn(), turn()])
  expect(questions).toHaveLength(13)

  // Another task revision alone makes a refresh due, under another name than before.
  world.tasks = 'b'.repeat(64)
  expect(await refresh.pending()).not.toBe(due)
  await turn()
  expect(questions).toHaveLength(14)
  // One day in milliseconds: the new date makes the picture due again.
  clock.sleep(86_400_000)
  expect(await refresh.pending()).not.toBeNull()
  // The hold wins, although the picture is still due.
  picture.holdAutomaticRefresh(true)
  expect(await refresh.pending()).toBeNull()
})

test('what the user changes while the AI is at work stays, and the next turn needs no proof of it', async () => {
  const { picture, world, model, turn, check, questions } = await openPriorities()
  world.sources = ['One', 'Two', 'Three'].map((id) => source(id))
  // In lower case, to show that the source "Two" gives no second priority beside it.
  await picture.addPriority({ title: 'two', nextAction: 'Call' })
  // Captured before the edit below, so it holds the digest of the priority with "Call".
  const work = { expectedRevisions: await check.capture!({} as never) }
  model.think = async () => {
    // The hook replaces itself first, so that the edit happens during the first analysis only.
    model.think = async () => {}
    const { revision, priorities } = (await picture.read())!
    const [mine] = priorities
    await picture.edit({
      expectedRevision: revision,
      priorities: [{ ...mine!, nextAction: 'Write' }],
    })
  }
  // The edit gave the note a new revision, so the first draft is dropped and the turn asks for
  // another.
  expect(await turn()).toMatchObject({ outcome: 'yielded' })
  const result = await turn()
  const saved = await picture.read()
  expect(titles(saved)).toEqual(['two', 'One', 'Three'])
  expect(saved?.priorities[0]).toMatchObject({ origin: 'user', nextAction: 'Write' })
  const claim = {
    work,
    receipt: { stepId: 'working-picture', ...result },
  } as unknown as ReceiptClaim
  expect(await check.verify(claim)).toMatchObject({ status: 'verified' })
  // Without the digest from the receipt, the check falls back on what was captured before the
  // work. That still says "Call" while the note says "Write", so it can't be confirmed.
  const forged = { ...claim, receipt: { ...claim.receipt, outputRevisions: {} } }
  expect(await check.verify(forged)).toMatchObject({ status: 'uncertain-effects' })
  expect(questions).toHaveLength(2)
})

test('a finding about a meeting holds however old the calendar is, until the meeting changes', async () => {
  const { picture, world, turn, model } = await openPriorities()
  await picture.initialize()
  const calendar = (...state: Parameters<typeof boardMeeting>) => {
    world.calendar = boardMeeting(...state)
  }
  // A calendar that is already stale before the turn gives no finding.
  calendar('stale')
  await turn()
  expect(titles(await picture.read())).toEqual([])
  calendar('current')
  // Ten minutes may end while the AI is at work.
  await picture.invalidate()
  // The calendar grows stale between the two collections of one pass, which must not count as
  // changed evidence.
  model.think = async () => calendar('stale')
  expect(await turn()).toMatchObject({ outcome: 'completed', counts: { priorities: 1 } })
  const { revision, localDate } = (await picture.read())!
  const isProven = () => picture.validateProof(revision, localDate)
  expect(await isProven()).toBe(true)
  calendar('stale')
  expect(await isProven()).toBe(true)
  // Only the fingerprint differs, which stands for a changed meeting and ends the proof.
  calendar('stale', 'e'.repeat(64))
  expect(await isProven()).toBe(false)
})

test('findings stay overnight while their calendar is not read yet, until the meeting changes', async () => {
  const { picture, world, turn, clock } = await openPriorities()
  await picture.initialize()
  world.calendar = boardMeeting('current')
  await turn()
  const evening = (await picture.read())!
  expect(evening.priorities).toHaveLength(1)

  clock.sleep(86_400_000)
  // The same meeting, not refreshed since: the model can't judge it again, so the finding and the
  // earlier summary are carried over.
  world.calendar = boardMeeting('stale')
  expect(await turn()).toMatchObject({ outcome: 'completed', counts: { priorities: 1 } })
  const morning = (await picture.read())!
  const { priorities, summary } = evening
  expect(morning).toMatchObject({ priorities, summary, localDate: '2030-05-02', stale: false })
  expect(await picture.validateProof(morning.revision, morning.localDate)).toBe(true)

  // Neither does it go when another source is read and the calendar can't be.
  world.sources = [source('Odense')]
  // Now the calendar is missing altogether. The new finding comes first and the earlier one waits
  // behind it.
  world.calendar = null as never
  await picture.invalidate()
  await turn()
  expect(titles(await picture.read())).toEqual(['Odense', ...titles(evening)!])

  // The meeting is known to be another one, so its finding goes while the one from the source
  // stays.
  world.calendar = boardMeeting('stale', 'e'.repeat(64))
  await picture.invalidate()
  await turn()
  expect(titles(await picture.read())).toEqual(['Odense'])
})

test('a finding of a brief holds when the briefing is checked again, until the brief changes', async () => {
  const { picture, world, turn } = await openPriorities()
  await picture.initialize()
  const digest = 'f'.repeat(64)
  const checkedAt = '2030-05-01T07:00:00Z'
  const checks = { checkedAt, preparedAt: checkedAt, status: 'ready' as const }
  const preparation = { ...checks, inputFingerprint: digest, scopeFingerprint: digest }
  const brief = (summary: string, generatedAt: string) =>
    makeBriefing([makeBrief('Odense', { preparation, summary })], { generatedAt })
  world.briefing = brief('Ben needs the number of floors.', '2030-05-01T07:00:00Z')
  await turn()
  const { revision, localDate, results } = (await picture.read())!
  expect(results).toMatchObject([{ kind: 'briefing', revision: world.briefing.revision }])
  const isProven = () => picture.validateProof(revision, localDate)
  expect([await isProven(), await picture.validate(revision, localDate)]).toEqual([true, true])
  // The same brief in a later briefing: the finding is still proven, but `validate` is stricter
  // and no longer accepts the picture.
  world.briefing = brief('Ben needs the number of floors.', '2030-05-01T09:00:00Z')
  expect([await isProven(), await picture.validate(revision, localDate)]).toEqual([true, false])
  // The text that the finding rests on has changed, so the proof fails too.
  world.briefing = brief('Ben has cancelled.', '2030-05-01T09:00:00Z')
  expect(await isProven()).toBe(false)
})
