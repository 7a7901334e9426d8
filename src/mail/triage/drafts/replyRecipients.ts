import { ProductError } from '../../../shared/errors/ProductError.ts'
import type { MailAddress, MailThread, ReplyMode } from '../../../shared/records/emailTriage.ts'

/** The address that stands for senders of whom a mailbox tells none. */
const nobody = 'unknown@sender.invalid'

/** To whom a reply goes: to whoever has written last, else to whom the user has written. */
export function replyRecipients(
  { messages }: Pick<MailThread, 'messages'>,
  ownAddress: string,
  mode: ReplyMode,
): { to: MailAddress[]; cc: MailAddress[] } {
  const answered = messages.findLast(({ incoming }) => incoming) ?? messages.at(-1)
  if (!answered) throw new ProductError('validation-failed', 'Email has no messages.')
  const { from, to, cc, incoming } = answered
  const isAll = mode === 'reply-all'
  const writers = incoming ? [from, ...(isAll ? to : [])] : to
  const clean = (people: readonly MailAddress[]) => withoutRepeats(people, [ownAddress, nobody])
  const recipients = clean(writers)
  const known = recipients.map(({ address }) => address)
  return { to: recipients, cc: isAll ? withoutRepeats(clean(cc), known) : [] }
}

function withoutRepeats(people: readonly MailAddress[], others: readonly string[]) {
  const left = new Set(others.map((address) => address.toLowerCase()))
  const found = new Map<string, MailAddress>()
  for (const person of people) {
    const key = person.address.toLowerCase()
    if (!left.has(key)) found.set(key, person)
  }
  return [...found.values()]
}
