/*
 * Pins down when a promise may be trusted without review: the quote has to name the due date, its
 * maker has to be the speaker, and the counterparty's name may be completed from the sender. Two
 * further tests cover how a long range is split over passes and how odd participant addresses are
 * parsed. The observations and proposals are mostly partial objects cast to their types, so a
 * function under test that starts to read another field needs that field added here.
 */
import { expect, test } from 'vitest'
import type { CaptureSegment } from '../../../shared/records/captureEvidence.ts'
import {
  type CaptureObservation,
  type CaptureProposal,
  captureResultSchema,
} from '../captureRecords.ts'
import { cutEvidence } from '../evidence/cutEvidence.ts'
import { isSaidByActor } from './isSaidByActor.ts'
import { quoteNamesDate } from './quoteNamesDate.ts'
import { withSendersName } from './withSendersName.ts'

// 1 May 2030 is a Wednesday, so "by Friday" means 3 May and not 10 May. In the row with its own
// time, 22:30 UTC on 30 April is already 00:30 on 1 May in Berlin, which makes 2 May tomorrow.
// "You may share it." guards against reading the verb as the month.
test.each([
  ['I will send it tomorrow.', '2030-05-02', true],
  // On the evening before, by the clock of the user.
  ['I will send it tomorrow.', '2030-05-02', true, '2030-04-30T22:30:00Z'],
  ['You may share it.', '2030-05-01', false],
  ['I will send it by Friday.', '2030-05-03', true],
  ['Ich schicke es bis Freitag.', '2030-05-03', true],
  ['I will send it by Friday.', '2030-05-10', false],
  ['I will send it on 3 June.', '2030-06-03', true],
  ['I will send it 2030-07-01.', '2030-07-01', true],
  ['I will send it.', '2030-05-02', false],
])('%s means %s: %s', async (quote, date, isNamed, at = '2030-05-01T08:00:00Z') => {
  const due = { date, time: null, timezone: null }
  expect(await quoteNamesDate(quote, due, { at, timezone: 'Europe/Berlin' })).toBe(isNamed)
})

const ben = { address: 'ben@ortiz.example', name: 'Ben Ortiz', isUser: false }
const user = { address: 'anna@birkholm.example', name: 'Anna Berg', isUser: true }

// Without a `text` the mail consists of just the promise, so those rows depend on the speaker
// alone. The rows with a text put the promise below an answer, where it belongs to the quoted mail
// although the user sent the whole.
test.each<{
  name: string
  speaker?: CaptureSegment['speaker']
  text?: string
  proposal?: Partial<CaptureProposal>
  isSaid: boolean
}>([
  { name: 'the user promises', speaker: user, isSaid: true },
  { name: 'somebody else says that the user has promised', speaker: ben, isSaid: false },
  { name: 'nobody knows who speaks', isSaid: false },
  { name: 'the user quotes it', speaker: user, text: 'No.\n> I will pay.', isSaid: false },
  {
    name: 'the user answers above it',
    speaker: user,
    text: 'No.\n\nFrom: Ben Ortiz\nSent: Monday\nTo: Anna\n\nI will pay.',
    isSaid: false,
  },
  {
    name: 'the user answers above it in another language',
    speaker: user,
    text: 'Nein.\n\n*Von:* Ben Ortiz\n*Gesendet:* Montag\n*An:* Anna\n\nI will pay.',
    isSaid: false,
  },
  // A careless pattern takes minutes for it.
  {
    name: 'below a long row of blanks',
    speaker: user,
    text: `${' '.repeat(300_000)}\nI will pay.`,
    isSaid: true,
  },
  { name: 'Ben promises', speaker: ben, proposal: owedBy('Ben Ortiz'), isSaid: true },
  { name: 'Ben speaks for Carl', speaker: ben, proposal: owedBy('Carl Maas'), isSaid: false },
  {
    name: 'Ben speaks for Carl by address',
    speaker: ben,
    proposal: owedBy('Ben', ['email:carl@maas.example']),
    isSaid: false,
  },
])('a promise counts only from its maker: $name', ({ speaker, text = 'I will pay.', ...rest }) => {
  // The kind has to be `email`: for a `meeting`, `isSaidByActor` returns true before it looks at
  // any speaker. A missing speaker is left out of the segment altogether.
  const observation = {
    output: text,
    evidenceTemplate: { kind: 'email' },
    segments: [{ occurredAt: '', content: text, ...(speaker && { speaker }) }],
  } as CaptureObservation
  // The row's own proposal is spread last, so `owedBy` turns the direction round and the
  // counterparty, not the user, has to be the speaker.
  const proposal = { quote: 'I will pay.', direction: 'owed_by_user', ...rest.proposal }
  expect(isSaidByActor(proposal as CaptureProposal, [observation])).toBe(rest.isSaid)
})

/**
 * Without identity keys the names are compared. With an address among them only the address
 * counts, which is why "Ben" with Carl's address fails although Ben is speaking.
 */
function owedBy(displayName: string, identityKeys: string[] = []): Partial<CaptureProposal> {
  return {
    direction: 'owed_to_user',
    counterparty: { displayName, identityKeys, personDocumentId: null },
  }
}

// The sender's name is used when the address matches, whatever its case, and completes the given
// name. "Benjamin Ortiz" stays although the address matches, and "ben" stays when the address
// belongs to no speaker.
test.each([
  ['ben ortiz', ['email:Ben@ortiz.example'], 'Ben Ortiz'],
  ['ben', ['email:ben@ortiz.example'], 'Ben Ortiz'],
  ['Benjamin Ortiz', ['email:ben@ortiz.example'], 'Benjamin Ortiz'],
  ['ben', ['email:ben@elsewhere.example'], 'ben'],
])('%s with %s is shown as %s', (displayName, identityKeys, shown) => {
  const observation = { segments: [{ speaker: user }, { speaker: ben }] } as CaptureObservation
  const proposal = owedBy(displayName, identityKeys) as CaptureProposal
  expect(withSendersName(proposal, [observation]).counterparty?.displayName).toBe(shown)
})

// With at most 2000 observations a pass, 4500 need three passes, and three leave ample room for
// the hours that are read twice.
test('more than a pass can hold is left to the next one, which begins where this one ends', () => {
  // The index counts hours, and `Date.UTC` carries those above 23 into later days. ISO strings in
  // UTC sort by time, so the filter below can compare them as text.
  const day = (index: number) => new Date(Date.UTC(2030, 0, 1, index)).toISOString()
  const all = Array.from({ length: 4500 }, (_, index) => ({ occurredAt: day(index) }))
  const range = { from: day(0), through: day(4500) }
  // A set, because the overlap brings some observations up again; its size shows whether one was
  // skipped.
  const seen = new Set<string>()
  let done: string | null = null
  for (let pass = 0; pass < 3; pass++) {
    // Each later pass starts 48 hours before the mark of the last one, while `done` tells
    // `cutEvidence` how far the reading had come.
    const from = done ? new Date(Date.parse(done) - 48 * 3_600_000).toISOString() : range.from
    const listed = all.filter(({ occurredAt }) => occurredAt >= from) as CaptureObservation[]
    const cut = cutEvidence(listed, { range: { ...range, from }, done })
    expect(cut.observations.length).toBeLessThanOrEqual(2000)
    for (const { occurredAt } of cut.observations) seen.add(occurredAt)
    done = cut.range.through
  }
  expect([seen.size, done]).toEqual([4500, range.through])
})

test('one odd address among those of today spoils nothing', () => {
  const person = { quote: 'Ben', sourceOccurredAt: '2030-05-01T08:00:00Z' }
  const { todayParticipants } = captureResultSchema.parse({
    proposals: [],
    todayParticipants: [
      { ...person, email: 'ben at ortiz', name: 'Ben' },
      { ...person, email: 'undisclosed-recipients:;', name: null },
      { ...person, email: 'ben@ortiz.example', name: ' ' },
    ],
  })
  // An unusable address becomes null and its person stays while there is a name. The second entry
  // has neither and is dropped; the third keeps its address, and its blank name becomes null.
  expect(todayParticipants.map(({ email, name }) => [email, name])).toEqual([
    [null, 'Ben'],
    ['ben@ortiz.example', null],
  ])
})
