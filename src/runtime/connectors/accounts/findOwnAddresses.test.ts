/*
 * Checks which addresses are taken for an account owner's from a connector's answer to its
 * identity call. Each table row hands over one answer, plain or packed as JSON text, and compares
 * the whole list that comes back. A row without expected addresses stands for an empty list, so it
 * shows that an unclear answer names nobody.
 */
import { expect, test } from 'vitest'
import { findOwnAddresses } from './findOwnAddresses.ts'

/**
 * Without labelIds, the Gmail rows built from this go through the comparison of senders across
 * threads instead of the count of SENT messages.
 */
const thread = (...senders: string[]) => ({ messages: senders.map((sender) => ({ sender })) })
const sent = (sender: string) => ({ sender, labelIds: ['SENT'] })
const asTool = (value: unknown) => [{ type: 'text', text: JSON.stringify(value) }]

test.each<{ name: string; connectorId: string; output: unknown; expected?: string[] }>([
  {
    name: 'whoever has written in every thread',
    connectorId: 'gmail',
    output: asTool({ threads: [thread('b@x.io', 'Ada <Ada@x.io>'), thread('ada@x.io', 'c@x.io')] }),
    expected: ['ada@x.io'],
  },
  {
    name: 'nobody, when it could be the one who wrote first',
    connectorId: 'gmail',
    output: { threads: [thread('b@x.io', 'ada@x.io')] },
  },
  {
    name: 'only who has sent, where messages say so',
    connectorId: 'gmail',
    output: { threads: [{ messages: [{ sender: 'b@x.io', labelIds: ['INBOX'] }] }] },
  },
  {
    name: 'all from whom mail was sent, the most frequent first',
    connectorId: 'gmail',
    output: {
      threads: [
        { messages: [sent('ada@alias.io'), { sender: 'b@x.io', labelIds: ['INBOX'] }] },
        { messages: [sent('Ada <ada@x.io>'), sent('ada@x.io')] },
      ],
    },
    expected: ['ada@x.io', 'ada@alias.io'],
  },
  {
    name: 'the owner of the main calendar',
    connectorId: 'google-calendar',
    output: asTool({ calendars: [{ id: 'b@x.io' }, { id: 'ada@x.io', primary: true }] }),
    expected: ['ada@x.io'],
  },
  {
    name: 'the user of Microsoft 365',
    connectorId: 'microsoft-mail',
    output: { displayName: 'Ada', mail: 'ada@x.io' },
    expected: ['ada@x.io'],
  },
])('an account belongs to $name', ({ connectorId, output, expected }) => {
  expect(findOwnAddresses(connectorId, output)).toEqual(expected ?? [])
})
