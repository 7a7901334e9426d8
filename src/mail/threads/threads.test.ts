/*
 * Checks how mail data from differing connectors is brought to one form: people, ids, addresses
 * and web links, then which targets still need reading, then long bodies that have to be fetched
 * separately. The cases call the functions directly with small literal objects, and the fetching
 * of an attachment is replaced by a callback. Two factories, `target` and `longPart`, build the
 * inputs, so that a case shows just what differs.
 */
import { expect, test } from 'vitest'
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import { completeInlineBodies } from './completeInlineBodies.ts'
import { extractMimeBody } from './extractMailBody.ts'
import { mailWebLink } from './mailWebLink.ts'
import { parseMailAddresses } from './parseMailAddresses.ts'
import { planReadTargets } from './planReadTargets.ts'
import { sameProviderId, sameResourceUri } from './readTargets.ts'

test.each([
  {
    field: '"Berg, \\"Anna\\"" <anna@birkholm.example>, ben@ortiz.example, nobody',
    people: [
      { name: 'Berg, "Anna"', address: 'anna@birkholm.example' },
      { name: '', address: 'ben@ortiz.example' },
    ],
  },
  {
    field: [{ emailAddress: { name: 'Ben', address: 'ben@ortiz.example' } }, { email: 'a@b.c' }],
    people: [
      { name: 'Ben', address: 'ben@ortiz.example' },
      { name: '', address: 'a@b.c' },
    ],
  },
  { field: undefined, people: [] },
])('reads people from $field', ({ field, people }) => {
  expect(parseMailAddresses(field)).toEqual(people)
})

test('ids and addresses are compared as what they name', () => {
  // Both become 'AAMkAD/x+y3456789AAA=': the second by decoding %3D, the first by turning '-' into
  // '/' and '_' into '+'.
  const [id, written] = ['AAMkAD-x_y3456789AAA=', 'AAMkAD/x+y3456789AAA%3D']
  expect(sameProviderId(id, written)).toBe(true)
  // With three characters these are too short to count as Base64, so their signs are left alone
  // and still differ.
  expect(sameProviderId('a-b', 'a/b')).toBe(false)
  // Neither the query nor the choice between `message` and `messages` belongs to the id.
  expect(sameResourceUri(`mail:///messages/${id}?owner=a`, `mail:///message/${written}`)).toBe(true)
  expect(mailWebLink('https://mail.google.com/mail/#all/1')).toBe(
    'https://mail.google.com/mail/#all/1',
  )
  // The second link merely begins like the real host, so a comparison by prefix would let it
  // through.
  for (const link of ['http://mail.google.com/', 'https://mail.google.com.evil.example/', null]) {
    expect(mailWebLink(link)).toBeNull()
  }
})

test('only what is new is read: not what is known, nor what has failed for good', () => {
  const target = (messageId: string, providerThreadId: string | null = null) => ({
    providerThreadId,
    messageIds: [messageId],
  })
  const thread = { providerThreadId: 't1', messages: [{ messageId: 'old' }, { messageId: 'new' }] }
  const known = [{ thread: thread as never, readMessageIds: ['old'] }]
  // 'old' is already read and 'gone' is deferred, so both drop out. 'new' gets its thread from the
  // known one. 'owed' is deferred as well, but being pending outweighs that. A thread without
  // message ids stays in the plan.
  const discovered = [
    target('old', 't1'),
    target('new'),
    target('gone', 't2'),
    target('owed', 't3'),
    { providerThreadId: 't4', messageIds: [] },
  ]
  const plan = planReadTargets({
    discovered,
    known,
    pending: [target('owed')],
    deferred: [target('gone'), target('owed')],
  })
  expect(plan).toEqual([
    target('new', 't1'),
    target('owed', 't3'),
    { providerThreadId: 't4', messageIds: [] },
    target('owed'),
  ])

  // A deferred target holds back the same target, but not one that has since gained another
  // address to read it by.
  const moved = { ...target('gone'), resourceUris: ['mail:///messages/elsewhere'] }
  const planMoved = (deferred: MailReadTarget) =>
    planReadTargets({ discovered: [moved], deferred: [deferred] })
  expect([planMoved(target('gone')), planMoved(moved)]).toEqual([[moved], []])
})

/**
 * `fields` is spread last, so a case can replace the body or the support flag of the part as well
 * as add a file name.
 */
const longPart = (fields: object = {}) => ({
  id: 'm1',
  payload: {
    mimeType: 'multipart/mixed',
    parts: [
      {
        mimeType: 'text/html',
        read_attachment_supported: true,
        body: { attachment_id: 'a1', size: 5 },
        ...fields,
      },
    ],
  },
})
const attachment = {
  message_id: 'm1',
  attachment_id: 'a1',
  mime_type: 'text/html',
  content: [{ type: 'text', text: '<p>ä</p>' }],
  content_truncated: false,
}

test('a long text is taken whole, or not at all', async () => {
  const message = longPart()
  await completeInlineBodies(message, async () => ({ structuredContent: attachment }))
  expect(extractMimeBody(message.payload)).toMatchObject({ value: '<p>ä</p>', format: 'html' })

  // Each entry breaks one condition: the answer must say outright that nothing was cut off, it
  // must belong to this message, the part must be readable as an attachment, and its size must not
  // be too large.
  const doubts = [
    { part: {}, answer: { ...attachment, content_truncated: undefined } },
    { part: {}, answer: { ...attachment, message_id: 'other' } },
    { part: { read_attachment_supported: false }, answer: attachment },
    { part: { body: { attachment_id: 'a1', size: 500_001 } }, answer: attachment },
  ]
  for (const { part, answer } of doubts) {
    await expect(completeInlineBodies(longPart(part), async () => answer)).rejects.toMatchObject({
      detail: { failure: { issue: 'body-unavailable' } },
    })
  }
  // A part with a file name is a file and not the text of the message. The reader rejects, so the
  // test would fail if it were called.
  const file = longPart({ filename: 'page.html' })
  await completeInlineBodies(file, () => Promise.reject(new Error('Not to be read')))
})
