import { createHash } from 'node:crypto'
import type { World } from '../World.ts'
import { notFound } from './SourceTool.ts'
import { settleTime } from './times.ts'

/** One mailbox, as `mail.json` lists them. */
export interface Mailbox {
  service: 'gmail' | 'outlook'
  address: string
  name?: string
  messages: MailEntry[]
}

export interface MailEntry {
  /** A date with time, or such as "today 08:15". */
  at: string
  /** "Ben Ortiz <ben@ortiz-architects.example>"; without it the owner has written. */
  from?: string
  /** Without it the owner's address. */
  to?: string[]
  cc?: string[]
  bcc?: string[]
  subject: string
  /** Null for a body that the provider doesn't give. */
  text?: string | null
  html?: string
  folder?: MailFolder
  unread?: boolean
  attachments?: { name: string; type: string }[]
  /** Gmail's tool for whole threads refuses the one of this message. */
  threadIsRefused?: boolean
  /** Without them made once, then kept. Messages of one subject are a thread. */
  id?: string
  threadId?: string
}

export type MailFolder = 'inbox' | 'sent' | 'archive' | 'drafts' | 'trash' | 'spam'

/** A message with all that an entry may leave out. */
export type Mail = MailEntry & Required<Omit<MailEntry, 'text' | 'html' | 'threadIsRefused'>>

/** The first mailbox of this service: a connector of Claude knows one account. */
export function readMailbox(world: World, service: Mailbox['service'], address?: string) {
  const isMeant = (box: Mailbox) => box.service === service && (!address || box.address === address)
  const stored = world.read('mail')
  const needsIds = stored.some(({ messages }) => messages.some(({ id }) => !id))
  // With ids of their own, messages stay the same when days pass or others come.
  const mailboxes = needsIds
    ? world.change('mail', (boxes) => {
        for (const box of boxes) box.messages = completeMessages(box)
        return boxes
      })
    : stored
  const found = mailboxes.find(isMeant)
  if (!found) throw new Error(`The world has no mailbox for ${address ?? service}.`)
  return { ...found, messages: found.messages as Mail[] }
}

/** Changes one mailbox, whose messages are complete again afterwards. */
export function changeMailbox<Answer>(
  world: World,
  { service, address }: Pick<Mailbox, 'service' | 'address'>,
  change: (messages: MailEntry[]) => Answer,
) {
  return world.change('mail', (mailboxes) => {
    const box = mailboxes.find((each) => each.service === service && each.address === address)!
    const answer = change(box.messages)
    box.messages = completeMessages(box)
    return answer
  })
}

/** The messages with all that an entry may leave out, oldest first. */
export function completeMessages(box: Mailbox): Mail[] {
  const owner = box.name ? `${box.name} <${box.address}>` : box.address
  const messages = box.messages
    .map((entry) => {
      const from = entry.from ?? owner
      const isOwn = addressOf(from) === box.address
      return {
        to: [owner],
        cc: [],
        bcc: [],
        unread: false,
        attachments: [],
        folder: isOwn ? ('sent' as const) : ('inbox' as const),
        ...entry,
        from,
        at: new Date(settleTime(entry.at)).toISOString(),
      }
    })
    .sort((a, b) => a.at.localeCompare(b.at))
    .map((message) => ({ ...message, id: message.id ?? makeId(box.service, message) }))
  const threads = new Map<string, string>()
  for (const message of messages) {
    const known = threads.get(topicOf(message))
    threads.set(topicOf(message), message.threadId ?? known ?? message.id)
  }
  return messages.map((message) => ({
    ...message,
    threadId: message.threadId ?? threads.get(topicOf(message))!,
  }))
}

function topicOf({ subject }: Pick<MailEntry, 'subject'>) {
  return subject.replace(/^((re|fwd?|aw):\s*)+/i, '')
}

/** Gmail's ids begin with the time; Outlook's are long and change when a message is moved. */
function makeId(
  service: Mailbox['service'],
  { at, from, subject, folder }: Omit<Mail, 'id' | 'threadId'>,
) {
  const digest = createHash('sha256').update(`${at} ${from} ${subject} ${folder}`).digest()
  if (service === 'outlook') return `AAMkAD${digest.toString('base64url')}AAA=`
  const time = BigInt(new Date(at).getTime()) << 20n
  return (time | BigInt(digest.readUInt32BE() & 0xfffff)).toString(16).padStart(16, '0')
}

export function addressOf(person: string) {
  return /<([^<>]+)>\s*$/.exec(person)?.[1] ?? person.trim()
}

export function nameOf(person: string) {
  return /^(.*?)\s*<[^<>]+>\s*$/.exec(person)?.[1]?.replaceAll('"', '') ?? ''
}

/** Moves a message, which gives it another id in Outlook. */
export function moveMail(message: MailEntry, folder: MailFolder, service: Mailbox['service']) {
  message.folder = folder
  if (service === 'outlook') message.id = undefined
}

export function snippetOf({ text, html }: Mail) {
  const plain = text ?? html?.replace(/<[^>]+>/g, ' ') ?? ''
  return plain.replace(/\s+/g, ' ').trim().slice(0, 120)
}

export function findMail(messages: Mail[], id: string) {
  const mail = messages.find((each) => each.id === id)
  if (!mail) throw notFound()
  return mail
}
