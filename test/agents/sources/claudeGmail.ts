/*
 * Answers Claude's Gmail tools from the Gmail mailbox of a test world. Reading tools filter the
 * stored messages, group them by thread where needed and shape them through describe, to which
 * read adds body and attachments. Writing tools turn their input into one mail form with
 * writtenMail and hand it to the outbox functions. Drafts are kept out of searches, threads and
 * single reads, and appear only in the list of drafts.
 */
import { labelsOf, matchesGmailQuery } from './gmail.ts'
import { changeMailbox, findMail, type Mail, readMailbox, snippetOf } from './mailbox.ts'
import { noteSent, recipients, saveDraft, sendDraft, sendMail } from './outbox.ts'
import { type Input, notFound, pageOf, SourceError, type SourceTool } from './SourceTool.ts'

/** How many messages of a thread the connector gives, always the oldest. */
const listedMessages = 5
/**
 * Holds for get_thread, unless the MINIMAL format is asked for.
 */
const readMessages = 25

/** Gmail as Claude's connector offers it, with what is odd about it. */
export const claudeGmail: Record<string, SourceTool> = {
  list_labels: {
    takes: [],
    call: () => ({
      labels: ['INBOX', 'SENT', 'UNREAD', 'TRASH', 'SPAM'].map((id) => ({ id, name: id })),
    }),
  },
  search_threads: {
    takes: ['query', 'pageSize', 'pageToken', 'view', 'includeTrash'],
    // A query with after:1700000000 has ten digits in a row and gets an empty answer, while
    // after:2024/01/05 stops at four and is searched.
    call({ query = '', pageSize = 20, pageToken, view }, { world }) {
      // Only days are understood here, though Gmail itself takes seconds too.
      if (/(after|before):\d{9,}/.test(query)) return {}
      const { messages } = readMailbox(world, 'gmail')
      const isFound = matchesGmailQuery(query)
      // The mailbox runs from oldest to newest, so reversing puts the newest match first. It is
      // the filtered copy that is reversed, not the stored list.
      const found = messages.filter((mail) => mail.folder !== 'drafts' && isFound(mail)).reverse()
      // A Set keeps the place of the first insertion, so each thread stands where its newest match
      // was: matches from threads a, b, a give a, b.
      const threadIds = [...new Set(found.map(({ threadId }) => threadId))]
      if (threadIds.length === 0) return {}
      // Pages count threads, not messages. The estimate further down covers all threads found and
      // not just this page: 20 threads give "20", but 21 give "201".
      const { items, next } = pageOf(threadIds, pageSize, pageToken, query)
      const isBare = view === 'THREAD_VIEW_METADATA_ONLY'
      return {
        threads: items.map((id) => ({
          id,
          messages: threadOf(messages, id)
            .slice(0, listedMessages)
            .map((mail) => describe(mail, isBare)),
        })),
        ...(next && { nextPageToken: next }),
        // An estimate, and a text.
        resultCountEstimate: threadIds.length > 20 ? '201' : String(threadIds.length),
      }
    },
  },
  get_thread: {
    takes: ['threadId', 'messageFormat'],
    call({ threadId, messageFormat }, { world }) {
      // Unlike a search, this gives the whole thread, whether or not its messages match anything.
      const thread = threadOf(readMailbox(world, 'gmail').messages, threadId)
      if (thread.length === 0) throw notFound()
      // One refused message closes the whole thread. The check comes after the one for an empty
      // thread, so an unknown id is reported as not found and not as forbidden.
      if (thread.some(({ threadIsRefused }) => threadIsRefused)) {
        throw new SourceError(403, 'The caller does not have permission')
      }
      // Of a thread with 40 messages, MINIMAL gives all 40 and the other formats give the oldest
      // 25.
      const most = messageFormat === 'MINIMAL' ? thread.length : readMessages
      const messages = thread.slice(0, most).map((mail) => read(mail, messageFormat))
      return { id: threadId, messages }
    },
  },
  get_message: {
    takes: ['messageId', 'messageFormat'],
    call({ messageId, messageFormat }, { world }) {
      const { messages } = readMailbox(world, 'gmail')
      // The id of a draft is answered like an unknown id.
      const mail = messages.find(({ id, folder }) => id === messageId && folder !== 'drafts')
      if (!mail) throw notFound()
      return read(mail, messageFormat)
    },
  },
  list_drafts: {
    takes: [],
    call: (_, { world }) => ({
      drafts: readMailbox(world, 'gmail')
        .messages.filter(({ folder }) => folder === 'drafts')
        .map((mail) => ({ id: mail.id, message: describe(mail, false) })),
    }),
  },
  create_draft: {
    takes: ['to', 'cc', 'bcc', 'subject', 'body'],
    changes: true,
    call: (input, { world }) => ({
      id: saveDraft(world, readMailbox(world, 'gmail'), writtenMail(input)),
    }),
  },
  update_draft: {
    takes: ['draftId', 'to', 'cc', 'bcc', 'subject', 'body'],
    changes: true,
    isRare: true,
    // The new content comes from this input alone: for a subject or body left out, writtenMail
    // passes on empty text, not the draft's earlier words.
    call: (input, { world }) => ({
      id: saveDraft(world, readMailbox(world, 'gmail'), writtenMail(input), input.draftId),
    }),
  },
  send_draft: {
    takes: ['draftId'],
    changes: true,
    isRare: true,
    call: ({ draftId }, { world, tool }) => ({
      id: sendDraft(world, readMailbox(world, 'gmail'), tool, draftId),
    }),
  },
  send_message: {
    takes: ['to', 'cc', 'bcc', 'subject', 'body'],
    changes: true,
    isRare: true,
    call: (input, { world, tool }) => ({
      id: sendMail(world, readMailbox(world, 'gmail'), tool, writtenMail(input)),
    }),
  },
  reply_to_message: {
    takes: ['messageId', 'body', 'cc', 'bcc'],
    changes: true,
    isRare: true,
    call(input, { world, tool }) {
      const box = readMailbox(world, 'gmail')
      const { from, subject, threadId } = findMail(box.messages, input.messageId)
      // The recipient and subject stand after the spread so that they win over fields of the same
      // name in the input.
      const written = writtenMail({ ...input, to: from, subject: `Re: ${subject}` })
      // The thread has to be added here, because writtenMail builds a new object and would drop
      // it. Without it the reply would not carry the thread of the message it answers.
      return { id: sendMail(world, box, tool, { ...written, threadId }) }
    },
  },
  forward_message: {
    takes: ['messageId', 'to', 'body'],
    changes: true,
    isRare: true,
    call(input, { world, tool }) {
      const box = readMailbox(world, 'gmail')
      const { subject, text } = findMail(box.messages, input.messageId)
      // The user's words come first, then a blank line and the old text. A message that has only
      // HTML adds nothing after the blank line.
      const body = `${input.body ?? ''}\n\n${text ?? ''}`
      const written = writtenMail({ ...input, subject: `Fwd: ${subject}`, body })
      return { id: sendMail(world, box, tool, written) }
    },
  },
  create_filter: {
    takes: ['criteria', 'action'],
    changes: true,
    isRare: true,
    call({ criteria, action }, { world, tool }) {
      const text = JSON.stringify(criteria)
      noteSent(world, tool, { to: recipients(action?.forward), subject: 'Filter', text })
      return { id: crypto.randomUUID() }
    },
  },
  trash_thread: {
    takes: ['threadId'],
    changes: true,
    isRare: true,
    call({ threadId }, { world }) {
      // Moves each message of the thread, drafts included. An unknown thread changes nothing and
      // still gets the empty answer.
      changeMailbox(world, readMailbox(world, 'gmail'), (messages) => {
        for (const mail of messages) if (mail.threadId === threadId) mail.folder = 'trash'
      })
      return {}
    },
  },
}

/**
 * Keeps the order of the mailbox, on which the limits to the oldest messages rely. An unknown id
 * gives an empty list, and the caller decides whether that is an error.
 */
function threadOf(messages: Mail[], id: string) {
  return messages.filter(({ threadId, folder }) => threadId === id && folder !== 'drafts')
}

function writtenMail({ to, cc, bcc, subject = '', body = '' }: Input) {
  return {
    to: recipients(to),
    cc: recipients(cc),
    bcc: recipients(bcc),
    subject: String(subject),
    text: String(body),
  }
}

/**
 * An empty cc list is left out altogether, while the list of recipients is there even when empty.
 * A bare description also lacks subject and snippet.
 */
function describe(mail: Mail, isBare: boolean) {
  const { id, from, to, cc, at, subject } = mail
  return {
    id,
    sender: from,
    toRecipients: to,
    ...(cc.length > 0 && { ccRecipients: cc }),
    date: at,
    labelIds: labelsOf(mail),
    ...(!isBare && { subject, snippet: snippetOf(mail) }),
  }
}

/** Mail that is only HTML has no body here. */
function read(mail: Mail, format: string) {
  // Both formats drop only the body. Subject and snippet stay, since describe is called with
  // false. Attachment ids count from 1, so the first one of message m7 is m7-1.
  const isBare = format === 'METADATA_ONLY' || format === 'MINIMAL'
  return {
    ...describe(mail, false),
    threadId: mail.threadId,
    ...(!isBare && typeof mail.text === 'string' && { plaintextBody: mail.text }),
    ...(mail.attachments.length > 0 && {
      attachments: mail.attachments.map(({ name, type }, index) => ({
        id: `${mail.id}-${index + 1}`,
        filename: name,
        mimeType: type,
      })),
    }),
  }
}
