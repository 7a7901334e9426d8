/*
 * Covers how mail threads are recognised when they are read again: the hashes that stand for a
 * mailbox and for a thread's state, the match of a fresh thread with known ones, and the walk
 * through the aliases of merged threads. Two small factories build the records, and their equal
 * defaults matter, since a resemblance is found through them.
 */
import { describe, expect, test } from 'vitest'
import type { MailMessage, MailThread } from '../../records/emailTriage.ts'
import { sha256Hex } from '../sha256Hex.ts'
import {
  adoptKnownThreadId,
  mailAccountIdentity,
  mailIncomingVersion,
  mailMessagesRevision,
  matchKnownThread,
  resolveThreadAlias,
} from './mailThreadIdentity.ts'

/**
 * Sender, subject and time are equal by default, so two messages with different ids still resemble
 * each other. A case that must rule this out changes one of the three, mostly the subject.
 */
const makeMessage = (messageId: string, fields: Partial<MailMessage> = {}): MailMessage => ({
  messageId,
  sentAt: '2030-05-01T08:00:00.000Z',
  from: { address: 'ann@example.com', name: 'Ann' },
  to: [],
  cc: [],
  subject: 'Budget',
  text: '',
  incoming: true,
  unread: false,
  ...fields,
})

const makeThread = (
  threadId: string,
  providerThreadId: string,
  messages: MailMessage[],
  accountIdentity = 'mailbox',
): MailThread => ({
  threadId,
  accountId: 'account',
  providerThreadId,
  accountIdentity,
  subject: 'Budget',
  messages,
  latestAt: '2030-05-01T08:00:00.000Z',
  incomingVersion: mailIncomingVersion(messages),
  sourceRevision: mailMessagesRevision(messages),
  openUrl: null,
  complete: true,
})

test('a mailbox is its account, its provider and its address', () => {
  const account = {
    accountId: 'account',
    address: 'Ann@Example.com',
    provider: 'gmail',
    canSaveDraft: true,
  } as const
  const identity = mailAccountIdentity(account)
  // The address is lowercased before hashing, so capitals don't make another mailbox.
  expect(identity).toBe(sha256Hex('account\0gmail\0ann@example.com'))
  expect(mailAccountIdentity({ ...account, provider: 'microsoft-mail' })).not.toBe(identity)
})

test('only new mail changes what was seen of a thread', () => {
  const versions = (...messages: MailMessage[]) => ({
    revision: mailMessagesRevision(messages),
    incoming: mailIncomingVersion(messages),
  })
  const question = makeMessage('question')
  const first = versions(question)
  // Neither the text nor the unread flag goes into a hash, so both versions stay equal.
  const afterReading = versions({ ...question, text: 'How much?', unread: true })
  // The search for the last incoming message passes over the answer and finds the question again,
  // while the revision covers both messages.
  const afterAnswer = versions(question, makeMessage('answer', { incoming: false }))
  const afterReply = versions(question, makeMessage('reply'))

  expect(first.incoming).toBe(sha256Hex('question'))
  expect(afterReading).toEqual(first)
  expect(afterAnswer.revision).not.toBe(first.revision)
  expect(afterAnswer.incoming).toBe(first.incoming)
  expect(afterReply.incoming).not.toBe(first.incoming)
  expect(mailIncomingVersion([])).toBe(sha256Hex(''))
})

describe('a thread read again keeps its id', () => {
  const other = { subject: 'Holidays' }
  const known = makeThread('known', 'conversation', [makeMessage('m1'), makeMessage('m2', other)])
  const twin = makeThread('twin', 'conversation-2', [makeMessage('m9')])
  // Shares the provider id and m1 with the known thread and stands before it in the default list;
  // only the account identity keeps it from being taken.
  const elsewhere = makeThread('elsewhere', 'conversation', [makeMessage('m1')], 'other mailbox')
  const inReplyTo = { internetMessageId: '<1@example.com>' }

  // A match through ids is tried first, a resemblance only after it. In the third case the fresh
  // provider id m2 is also the id of a message, so the known one, conversation, is kept. In the
  // last, the provider id matches, so the resemblance of m3 with m9 is not looked at.
  test.each([
    {
      name: 'by the id of the provider',
      thread: makeThread('new', 'conversation', [makeMessage('m3', other)]),
      expected: ['known', 'conversation'],
    },
    {
      name: 'by one message, with a new provider id',
      thread: makeThread('new', 'moved', [makeMessage('m2', other), makeMessage('m3')]),
      expected: ['known', 'moved'],
    },
    {
      name: 'by one message, taking the real provider id for that of a message',
      thread: makeThread('new', 'm2', [makeMessage('m2', other)]),
      expected: ['known', 'conversation'],
    },
    {
      name: 'by the message id that all mailboxes share',
      knownThreads: [makeThread('known', 'm1', [makeMessage('m1', inReplyTo)])],
      thread: makeThread('new', 'real', [makeMessage('m3', { ...inReplyTo, ...other })]),
      expected: ['known', 'real'],
    },
    {
      name: 'by subject, sender and time',
      knownThreads: [elsewhere, known],
      thread: makeThread('new', 'moved', [
        makeMessage('m3', { from: { address: 'ANN@example.com', name: '' } }),
      ]),
      expected: ['known', 'moved'],
    },
    {
      name: 'but never by a resemblance with several threads',
      knownThreads: [known, twin],
      thread: makeThread('new', 'moved', [makeMessage('m3')]),
      expected: ['new', 'moved'],
    },
    {
      name: 'and a certain id is not given up for a resemblance',
      knownThreads: [makeThread('known', 'conversation', [makeMessage('m1', other)]), twin],
      thread: makeThread('known', 'conversation', [makeMessage('m3')]),
      expected: ['known', 'conversation'],
    },
  ])('$name', ({ thread, knownThreads = [elsewhere, known], expected }) => {
    const { threadId, providerThreadId } = matchKnownThread(thread, knownThreads)
    expect([threadId, providerThreadId]).toEqual(expected)
  })

  test('a resemblance alone is not enough to join threads of one read', () => {
    const thread = makeThread('new', 'moved', [makeMessage('m3')])
    // Asks for the very same object, because matchKnownThread takes an unchanged object as the
    // sign that no id matched.
    expect(adoptKnownThreadId(thread, [known])).toBe(thread)
  })
})

test('an id of a merged thread leads to the thread that holds it now', () => {
  // From x the walk goes to y and back to x, which was visited, so it ends where it began. The
  // name constructor exists only on the prototype, which Object.hasOwn leaves out.
  const aliases = { a: 'b', b: 'c', x: 'y', y: 'x' }
  const resolve = (id: string) => resolveThreadAlias({ aliases }, id)
  expect(['a', 'c', 'x', 'y', 'constructor'].map(resolve)).toEqual([
    'c',
    'c',
    'x',
    'y',
    'constructor',
  ])
})
