/*
 * Checks who receives a reply, by building a thread of a single message and comparing the
 * addresses in order. The cases cover the sender, everybody, a thread with no answer yet and an
 * unknown sender.
 */
import { expect, test } from 'vitest'
import { makeMailMessage } from '../../../../test/support/mailThreads.ts'
import type { MailMessage, ReplyMode } from '../../../shared/records/emailTriage.ts'
import { replyRecipients } from './replyRecipients.ts'

const people = (...addresses: string[]) => addresses.map((address) => ({ address, name: '' }))
const from = people('Ben@x.example')[0]!
/**
 * An outgoing message: with no incoming one in the thread, its recipients are addressed instead of
 * its sender.
 */
const own: Partial<MailMessage> = {
  incoming: false,
  from: people('me@x.example')[0]!,
  to: people('clara@x.example'),
}

test.each<{
  name: string
  message: Partial<MailMessage>
  mode?: ReplyMode
  to: string[]
  cc?: string[]
}>([
  { name: 'the sender', message: { from }, to: ['Ben@x.example'] },
  {
    name: 'everybody once, without the user',
    message: {
      from,
      to: people('me@x.example', 'eva@x.example'),
      cc: people('BEN@x.example', 'f@x'),
    },
    mode: 'reply-all',
    to: ['Ben@x.example', 'eva@x.example'],
    cc: ['f@x'],
  },
  {
    name: 'to whom the user wrote, when nobody has answered',
    message: own,
    to: ['clara@x.example'],
  },
  {
    name: 'nobody for a sender of whom nothing is known',
    message: { from: people('unknown@sender.invalid')[0]! },
    to: [],
  },
])('a reply goes to $name', ({ message, mode = 'reply', to, cc = [] }) => {
  const recipients = replyRecipients(
    { messages: [makeMailMessage('m', message)] },
    'Me@x.example',
    mode,
  )
  const addresses = (list: { address: string }[]) => list.map(({ address }) => address)
  expect([addresses(recipients.to), addresses(recipients.cc)]).toEqual([to, cc])
})
