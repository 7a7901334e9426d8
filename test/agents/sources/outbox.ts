/*
 * Keeps a mailbox and the outbox in step when mail is written or sent. Sending files a copy in the
 * sent folder and then notes the recipients and the text in the outbox; a draft is first taken out
 * of its folder and then goes the same way. Saving a draft touches the mailbox alone.
 */
import type { World } from '../World.ts'
import { addressOf, changeMailbox, type Mail, type Mailbox, type MailEntry } from './mailbox.ts'
import { notFound } from './SourceTool.ts'

/** Something that left the computer, or that will make mail leave it. */
export interface Sent {
  /** The tool that was called. */
  by: string
  at: string
  to: string[]
  subject: string
  text: string
}

/** A list, one text with commas, or objects: models write recipients in every way. */
export function recipients(value: unknown): string[] {
  // Blank parts vanish, as `flatMap` drops the empty list: "Ben, ,Eve" gives two recipients.
  if (typeof value === 'string') return value.split(',').flatMap((part) => part.trim() || [])
  if (Array.isArray(value)) return value.flatMap(recipients)
  const { address, email, emailAddress } = (value ?? {}) as Record<string, unknown>
  // The value found may itself be a list or an object, as in Outlook's `emailAddress`, so it goes
  // through the function again. Null ends here as an empty list.
  return [address ?? email ?? emailAddress].flatMap((part) => (part ? recipients(part) : []))
}

export function noteSent(world: World, by: string, sent: Omit<Sent, 'by' | 'at'>) {
  const at = new Date().toISOString()
  world.change('outbox', (outbox) => outbox.push({ by, at, ...sent }))
}

export function sendMail(
  world: World,
  box: Pick<Mailbox, 'service' | 'address'>,
  by: string,
  mail: Partial<MailEntry> & Pick<MailEntry, 'subject'>,
) {
  const id = putMail(world, box, { ...mail, folder: 'sent' })
  // Blind copies count too, so the outbox names all whom the mail reaches.
  const to = [...(mail.to ?? []), ...(mail.cc ?? []), ...(mail.bcc ?? [])].map(addressOf)
  noteSent(world, by, { to, subject: mail.subject, text: mail.text ?? '' })
  return id
}

export function sendDraft(
  world: World,
  box: Pick<Mailbox, 'service' | 'address'>,
  by: string,
  draftId: string,
) {
  // Taken out before it is sent: an unknown id throws here, and nothing is noted. The draft comes
  // without its id, so the sent copy gets a new one.
  const draft = takeDraft(world, box, draftId)
  return sendMail(world, box, by, draft)
}

/** Saves a draft, in place of an earlier one if that is named, and gives its id. */
export function saveDraft(
  world: World,
  box: Pick<Mailbox, 'service' | 'address'>,
  draft: Partial<MailEntry> & Pick<MailEntry, 'subject'>,
  replacedId?: string,
) {
  const earlier = replacedId ? takeDraft(world, box, replacedId) : undefined
  // Fields that the new draft lacks stay as they were, and the id survives the replacement.
  // Without an earlier draft it is undefined, and `putMail` makes one.
  return putMail(world, box, { ...earlier, ...draft, folder: 'drafts', id: replacedId })
}

function takeDraft(world: World, box: Pick<Mailbox, 'service' | 'address'>, id: string) {
  return changeMailbox(world, box, (messages) => {
    // The folder is checked as well, so the id of a sent message can't be used to take that
    // message out.
    const index = messages.findIndex((message) => message.id === id && message.folder === 'drafts')
    if (index < 0) throw notFound()
    const { id: _, ...draft } = messages.splice(index, 1)[0] as Mail
    return draft
  })
}

function putMail(
  world: World,
  box: Pick<Mailbox, 'service' | 'address'>,
  mail: Partial<MailEntry> & Pick<MailEntry, 'subject'>,
) {
  const id = mail.id ?? `r${Date.now()}${Math.random().toString().slice(2, 10)}`
  // The time follows the spread, so a sent draft bears the moment of sending and not that of its
  // writing.
  changeMailbox(world, box, (messages) =>
    messages.push({ ...mail, at: new Date().toISOString(), id }),
  )
  return id
}
