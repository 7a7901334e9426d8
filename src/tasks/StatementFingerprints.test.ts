/*
 * Pins down when two readings of a promise count as the same one. A quote is looked up in mails,
 * documents and events, and the sentence and origin found must stay equal while the text around
 * them changes. The last test covers the numbers that keep several tasks from one sentence apart.
 */
import { expect, test } from 'vitest'
import { makeSource } from '../../test/support/makeTasks.ts'
import type { CaptureEvidence } from '../shared/records/captureEvidence.ts'
import {
  findStatement,
  StatementFingerprints,
  statementFingerprint,
} from './StatementFingerprints.ts'

/**
 * The line break inside the sentence and the curly apostrophe are there to be folded away; the
 * list items must end the sentence before them.
 */
const promise =
  'Hi Bo,\n\nthanks for the call. I’ll send the\nplan by Friday. See you!\n- Book the room\n- Call Ada'

function thread(...messages: [time: string, text: string][]): CaptureEvidence {
  const segments = messages.map(([occurredAt, content]) => ({ occurredAt, content }))
  return { content: '', segments, evidence: makeSource('thread') }
}

test('a promise has one fingerprint, however and wherever it is read again', () => {
  const first = thread(['2030-04-01T09:30:12Z', promise])
  const reply = `Great!\n> ${promise.replaceAll('\n', '\n> ')}`
  // The reply stands first but is later, and 11:30:59+02:00 is 09:30:59 in UTC, so the minute is
  // the same as in the first reading.
  const grown = thread(['2030-04-02T08:00:00Z', reply], ['2030-04-01T11:30:59+02:00', promise])
  const known = findStatement("I'll send the plan by Friday", first)
  expect(known).toEqual({ sentence: "I'll send the plan by Friday.", origin: '2030-04-01T09:30' })
  // The second quote carries a mail's quote mark and runs into the next sentence; the sentence in
  // which it begins is the one that counts.
  for (const quote of ['send the plan', ' I’ll  send the\n> plan by Friday. See you!'])
    expect(findStatement(quote, grown)).toEqual(known)

  expect(findStatement('Call Ada', first)?.sentence).toBe('- Call Ada')
  expect(findStatement('I will pay', first)).toBeUndefined()
  // Only the answer was read, so its time counts.
  const { origin } = findStatement('send the plan', thread(['2030-04-02T08:00:00Z', reply]))!
  expect(origin).toBe('2030-04-02T08:00')
})

test('documents and events keep their promises while other things in them change', () => {
  const note = { kind: 'meeting', documentId: 'note-1', providerItemId: null } as const
  const event = { kind: 'calendar', providerItemId: 'event-1' } as const
  const said = (content: string, source: object) =>
    findStatement('I will bring', { content, evidence: makeSource('item', source) })
  expect(said('# Old\n\nI will bring the figures.', note)).toEqual(
    said('# New\n\nAnd more. I will bring the figures.\n\nBye', note),
  )
  // The start stands in an attendee's name as well, so a search over the whole record as one text
  // could give another sentence for each date.
  const record = (start: string) =>
    JSON.stringify({
      start,
      description: 'I will bring the figures.',
      attendees: [{ name: start }],
    })
  expect(said(record('2030-05-01'), event)).toEqual({
    sentence: 'I will bring the figures.',
    origin: 'event-1',
  })
  expect(said(record('2030-05-02'), event)).toEqual(said(record('2030-05-01'), event))
})

test('further tasks from one sentence are numbered, the same from elsewhere are not', () => {
  const statement = { sentence: 'I will call Ada and pay Bo.', origin: '2030-04-01T09:30' }
  const fingerprints = new StatementFingerprints()
  const next = (source: string, time = 'a') => fingerprints.next(statement, source, time)
  const [first, second] = [statementFingerprint(statement), statementFingerprint(statement, 1)]
  // The count belongs to statement, source and time together: the second gmail call gets number 1,
  // while outlook and time b start at 0 again.
  expect([next('gmail'), next('gmail'), next('outlook'), next('gmail', 'b')]).toEqual([
    first,
    second,
    first,
    first,
  ])
})
