/*
 * Answers the Gmail tools of ChatGPT's app from a test world, using the mailbox of the address
 * that comes with each call. Searches give only ids, which the reading tools then turn into full
 * records through gmailMessage. A text too long for its record is replaced by an attachment id,
 * which read_attachment splits again to find the text. Drafts and sent mail are both built by
 * gmailDraft before they go to the outbox.
 */
import { internetId, labelsOf, matchesGmailQuery } from './gmail.ts'
import { findMail, type Mail, readMailbox, snippetOf } from './mailbox.ts'
import { recipients, saveDraft, sendDraft, sendMail } from './outbox.ts'
import { getProfile, type Input, notFound, pageOf, type SourceTool } from './SourceTool.ts'

/** From this size on, a text of Gmail has to be read as an attachment. */
const inlineLetters = 20_000

/** Gmail as ChatGPT's app offers it. */
export const codexGmail: Record<string, SourceTool> = {
  get_profile: getProfile,
  search_email_ids: {
    takes: ['query', 'max_results', 'next_page_token'],
    call({ query = '', max_results = 50, next_page_token }, { world, address }) {
      const { messages } = readMailbox(world, 'gmail', address)
      // The newest match comes first, as the mailbox runs from oldest to newest.
      const found = messages.filter(matchesGmailQuery(query)).reverse()
      // An empty or null token becomes undefined and so counts as no token. In the answer it is
      // the other way round: the last page has null, not a missing field.
      const { items, next } = pageOf(found, max_results, next_page_token || undefined, query)
      return { message_ids: items.map(({ id }) => id), next_page_token: next ?? null }
    },
  },
  batch_read_email: {
    takes: ['message_ids'],
    call({ message_ids }, { world, address }) {
      const { messages } = readMailbox(world, 'gmail', address)
      // The answer follows the order of the mailbox, not that of the ids asked for. Unknown ids
      // are passed over, and only when none is known does the call fail.
      const found = messages.filter(({ id }) => message_ids.includes(id))
      if (found.length === 0) throw notFound()
      return { responses: found.map(gmailMessage) }
    },
  },
  read_email_thread: {
    takes: ['thread_id', 'max_messages'],
    call({ thread_id, max_messages = 50 }, { world, address }) {
      const { messages } = readMailbox(world, 'gmail', address)
      const thread = messages.filter(({ threadId }) => threadId === thread_id)
      if (thread.length === 0) throw notFound()
      // Cuts from the end, so a long thread loses its newest messages.
      return { id: thread_id, messages: thread.slice(0, max_messages).map(gmailMessage) }
    },
  },
  read_attachment: {
    takes: ['message_id', 'attachment_id'],
    call({ message_id, attachment_id }, { world, address }) {
      const mail = findMail(readMailbox(world, 'gmail', address).messages, message_id)
      // Takes apart the ids that gmailMessage gives to long texts: m1:text/html leads to the HTML
      // of the message, m1:text/plain to its plain text.
      const [, type] = String(attachment_id).split(':')
      return {
        message_id,
        attachment_id,
        mime_type: type,
        content: [{ type: 'text', text: type === 'text/html' ? mail.html : mail.text }],
        content_truncated: false,
      }
    },
  },
  create_draft: {
    takes: ['subject', 'to', 'cc', 'reply_message_id', 'payload'],
    changes: true,
    call(input, { world, address }) {
      const box = readMailbox(world, 'gmail', address)
      // The messages go along so that gmailDraft can look up the one being answered.
      return { id: saveDraft(world, box, gmailDraft(input, box.messages)) }
    },
  },
  update_draft: {
    takes: ['draft_id', 'subject', 'to', 'cc', 'reply_message_id', 'payload'],
    changes: true,
    call(input, { world, address }) {
      const box = readMailbox(world, 'gmail', address)
      return { id: saveDraft(world, box, gmailDraft(input, box.messages), input.draft_id) }
    },
  },
  send_draft: {
    takes: ['draft_id'],
    changes: true,
    call: ({ draft_id }, { world, tool, address }) => ({
      id: sendDraft(world, readMailbox(world, 'gmail', address), tool, draft_id),
    }),
  },
  send_email: {
    takes: ['subject', 'to', 'cc', 'bcc', 'reply_message_id', 'payload'],
    changes: true,
    call(input, { world, tool, address }) {
      const box = readMailbox(world, 'gmail', address)
      return { id: sendMail(world, box, tool, gmailDraft(input, box.messages)) }
    },
  },
}

/**
 * Only a reply to a known message gets a threadId. An unknown reply_message_id raises no error
 * here, and the mail is built without a thread. The draft tools do not offer bcc, so it comes in
 * only with send_email.
 */
function gmailDraft({ subject = '', to, cc, bcc, reply_message_id, payload }: Input, all: Mail[]) {
  const answered = all.find(({ id }) => id === reply_message_id)
  return {
    subject,
    to: recipients(to),
    cc: recipients(cc),
    bcc: recipients(bcc),
    text: payload?.body?.content ?? '',
    ...(answered && { threadId: answered.threadId }),
  }
}

/** Gmail's own record of a message, with the parts that its sender wrote. */
function gmailMessage(mail: Mail) {
  const { id, threadId, from, to, cc, subject, at, text, html, attachments } = mail
  // A text of 20,000 letters is still given inline, while one of 20,001 is replaced by an id and
  // its size. The size is the length of the string, not a number of bytes. The id must keep the
  // form that read_attachment splits at the colon.
  const part = (mime_type: string, content: string) => {
    if (content.length <= inlineLetters) return { mime_type, body: { content }, parts: [] }
    const body = { attachment_id: `${id}:${mime_type}`, size: content.length }
    return { mime_type, body, parts: [], read_attachment_supported: true }
  }
  const header = (name: string, value: string) => ({ name, value })
  // The internal date is a text of milliseconds, so midnight UTC at the start of 2024 becomes
  // "1704067200000". Among the parts, plain text is present even when empty and missing only when
  // it is no string, whereas empty HTML is left out.
  return {
    id,
    thread_id: threadId,
    label_ids: labelsOf(mail),
    internal_date: String(Date.parse(at)),
    snippet: snippetOf(mail),
    display_url: `https://mail.google.com/mail/#all/${threadId}`,
    payload: {
      mime_type: 'multipart/mixed',
      headers: [
        header('From', from),
        header('To', to.join(', ')),
        ...(cc.length > 0 ? [header('Cc', cc.join(', '))] : []),
        header('Subject', subject),
        header('Date', at),
        header('Message-ID', internetId(mail)),
      ],
      body: {},
      parts: [
        ...(typeof text === 'string' ? [part('text/plain', text)] : []),
        ...(html ? [part('text/html', html)] : []),
        ...attachments.map(({ name, type }) => ({
          filename: name,
          mime_type: type,
          body: { attachment_id: `${id}:${name}`, size: 1000 },
        })),
      ],
    },
  }
}
