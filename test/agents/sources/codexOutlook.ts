/*
 * Answers the Outlook mail tools of ChatGPT's app from a test world, using the mailbox of the
 * address that comes with each call. Listing and searching filter the stored messages and share
 * outlookPage, which counts by offset and gives messages in their short form. Full messages come
 * from the batch tool, and replies and new mail go to the outbox.
 */
import { findMail, type Mail, readMailbox } from './mailbox.ts'
import { recipients, saveDraft, sendMail } from './outbox.ts'
import { outlookMessage } from './outlookMail.ts'
import { getProfile, type SourceTool } from './SourceTool.ts'

/** Outlook's mail as ChatGPT's app offers it. */
export const codexOutlook: Record<string, SourceTool> = {
  get_profile: getProfile,
  list_messages: {
    takes: ['top', 'skip', 'filter', 'order_by'],
    call({ top = 10, skip = 0, filter = '' }, { world, address }) {
      // Picks one bound out of the filter text: for "receivedDateTime ge 2024-05-01T00:00:00Z",
      // the operator ge gives the time up to the next space. Without such a condition it is
      // undefined, and the wide defaults below apply.
      const time = (operator: string) =>
        new RegExp(`receivedDateTime ${operator} (\\S+)`).exec(filter)?.[1]
      // Without this condition drafts and other mail are listed together. With it, "true" keeps
      // only drafts, and any other word keeps only the rest.
      const drafts = /isDraft eq (\w+)/.exec(filter)?.[1]
      const from = time('ge') ?? 0
      const until = time('lt') ?? '2200-01-01'
      const found = readMailbox(world, 'outlook', address).messages.filter(
        ({ at, folder }) =>
          new Date(at) >= new Date(from) &&
          new Date(at) < new Date(until) &&
          (!drafts || (folder === 'drafts') === (drafts === 'true')),
      )
      return outlookPage(found, skip, top)
    },
  },
  search_messages: {
    takes: ['query', 'size', 'from_index'],
    call({ query = '', size = 10, from_index = 0 }, { world, address }) {
      const { messages } = readMailbox(world, 'outlook', address)
      // Searches the whole record as JSON, so a query can also match an address, an id or the name
      // of a field.
      const found = messages.filter((mail) =>
        JSON.stringify(mail).toLowerCase().includes(query.toLowerCase()),
      )
      return outlookPage(found.reverse(), from_index, size)
    },
  },
  fetch_messages_batch: {
    takes: ['message_ids'],
    call({ message_ids }, { world, address }) {
      const { messages } = readMailbox(world, 'outlook', address)
      // Unknown ids are passed over, and if none is known the answer is an empty list, not an
      // error. The order is that of the mailbox.
      const found = messages.filter(({ id }) => message_ids.includes(id))
      return { messages: found.map((mail) => outlookMessage(mail, true)) }
    },
  },
  create_reply_draft: {
    takes: ['message_id', 'comment', 'reply_all'],
    changes: true,
    call({ message_id, comment = '', reply_all }, { world, address }) {
      const box = readMailbox(world, 'outlook', address)
      const { from, cc, subject, threadId } = findMail(box.messages, message_id)
      // The reply goes to the sender, and the original cc list is taken over only with reply_all.
      const people = { to: [from], cc: reply_all ? cc : [] }
      const draft = { ...people, subject: `Re: ${subject}`, text: comment, threadId }
      return { id: saveDraft(world, box, draft) }
    },
  },
  send_email: {
    takes: ['to', 'cc', 'bcc', 'subject', 'body'],
    changes: true,
    call({ to, cc, bcc, subject = '', body = '' }, { world, tool, address }) {
      const people = { to: recipients(to), cc: recipients(cc), bcc: recipients(bcc) }
      const box = readMailbox(world, 'outlook', address)
      return { id: sendMail(world, box, tool, { ...people, subject, text: body }) }
    },
  },
}

/**
 * With 25 messages, from 10 and size 10 give messages 10 to 19, has_more true and 20 as the next
 * index. The next index is there on the last page too, so only has_more tells the end.
 */
function outlookPage(found: Mail[], from: number, size: number) {
  const end = from + size
  return {
    value: found.slice(from, end).map((mail) => outlookMessage(mail, false)),
    has_more: end < found.length,
    next_from_index: end,
  }
}
