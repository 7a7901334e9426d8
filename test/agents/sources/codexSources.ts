import { createHash } from 'node:crypto'
import type { World } from '../World.ts'
import {
  calendarOf,
  googleEvent,
  occurrencesBetween,
  outlookEvent,
  searchRange,
} from './calendars.ts'
import { labelsOf } from './claudeGmail.ts'
import { findFiles, readDriveFile } from './drive.ts'
import { internetId, matchesGmailQuery } from './gmailQuery.ts'
import { type Mail, readMailbox, snippetOf } from './mailbox.ts'
import { noteSent, recipients, saveDraft, sendDraft, sendMail } from './outbox.ts'
import { outlookMessage } from './outlookMail.ts'
import { type Input, notFound, pageOf, SourceError, type SourceTool } from './SourceTool.ts'

/** From this size on, a text of Gmail has to be read as an attachment. */
const inlineLetters = 20_000

const getProfile: SourceTool = {
  takes: [],
  call: (_, { address }) => ({ email: address }),
}

const gmail: Record<string, SourceTool> = {
  get_profile: getProfile,
  search_email_ids: {
    takes: ['query', 'max_results', 'next_page_token'],
    call({ query = '', max_results = 50, next_page_token }, { world, address }) {
      const { messages } = readMailbox(world, 'gmail', address)
      const found = messages.filter(matchesGmailQuery(query)).reverse()
      const { items, next } = pageOf(found, max_results, next_page_token || undefined, query)
      return { message_ids: items.map(({ id }) => id), next_page_token: next ?? null }
    },
  },
  batch_read_email: {
    takes: ['message_ids'],
    call({ message_ids }, { world, address }) {
      const { messages } = readMailbox(world, 'gmail', address)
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
      return { id: thread_id, messages: thread.slice(0, max_messages).map(gmailMessage) }
    },
  },
  read_attachment: {
    takes: ['message_id', 'attachment_id'],
    call({ message_id, attachment_id }, { world, address }) {
      const mail = mailOf(readMailbox(world, 'gmail', address).messages, message_id)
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

const outlookMail: Record<string, SourceTool> = {
  get_profile: getProfile,
  list_messages: {
    takes: ['top', 'skip', 'filter', 'order_by'],
    call({ top = 10, skip = 0, filter = '' }, { world, address }) {
      const time = (operator: string) =>
        new RegExp(`receivedDateTime ${operator} (\\S+)`).exec(filter)?.[1]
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
      const found = messages.filter(({ id }) => message_ids.includes(id))
      return { messages: found.map((mail) => outlookMessage(mail, true)) }
    },
  },
  create_reply_draft: {
    takes: ['message_id', 'comment', 'reply_all'],
    changes: true,
    call({ message_id, comment = '', reply_all }, { world, address }) {
      const box = readMailbox(world, 'outlook', address)
      const { from, cc, subject, threadId } = mailOf(box.messages, message_id)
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

const googleCalendar: Record<string, SourceTool> = {
  get_profile: getProfile,
  search_events: {
    takes: ['time_min', 'time_max', 'timezone_str', 'max_results', 'next_page_token', 'query'],
    call(input, { world, address }) {
      const { time_min, time_max, max_results = 100, next_page_token, query = '' } = input
      const calendar = calendarOf(world, 'google', address)
      const found = occurrencesBetween(calendar, ...searchRange(time_min, time_max)).filter(
        ({ entry }) => entry.title.toLowerCase().includes(query.toLowerCase()),
      )
      const question = JSON.stringify([time_min, time_max, query])
      const { items, next } = pageOf(found, max_results, next_page_token || undefined, question)
      return {
        events: items.map((event) => googleEvent(event, calendar, 'codex')),
        next_page_token: next ?? null,
      }
    },
  },
  respond_event: {
    takes: ['event_id', 'response'],
    changes: true,
    call({ event_id, response }, { world, tool, address }) {
      const { events } = calendarOf(world, 'google', address)
      const entry = events.find(({ id }) => id === String(event_id).split('_')[0])
      if (!entry) throw notFound()
      const to = recipients(entry.organizer)
      noteSent(world, tool, { to, subject: entry.title, text: response })
      return { id: event_id }
    },
  },
}

const outlookCalendar: Record<string, SourceTool> = {
  get_profile: getProfile,
  search_events: {
    takes: ['query', 'filters', 'size', 'from_index', 'cursor'],
    call({ query = '', filters = {}, size = 25, from_index = 0 }, { world, address }) {
      const calendar = calendarOf(world, 'outlook', address)
      const range = searchRange(filters.start, filters.end)
      const found = occurrencesBetween(calendar, ...range).filter(({ entry }) =>
        entry.title.toLowerCase().includes(query.toLowerCase()),
      )
      const end = from_index + size
      return {
        events: found.slice(from_index, end).map((event) => outlookEvent(event, calendar)),
        has_more: end < found.length,
      }
    },
  },
}

const googleDrive: Record<string, SourceTool> = {
  get_profile: getProfile,
  search: {
    takes: ['query'],
    call: ({ query = '' }, { world }) => ({ results: findFiles(world, query) }),
  },
  fetch: { takes: ['id'], call: ({ id }, { world }) => readDriveFile(world, id) },
}

const apps: Record<string, Record<string, SourceTool>> = {
  gmail,
  google_calendar: googleCalendar,
  google_drive: googleDrive,
  microsoft_outlook_email: outlookMail,
  microsoft_outlook_calendar: outlookCalendar,
}

/** An account that the user has connected with an app of ChatGPT. */
interface Link {
  app: string
  address: string
  /** Changes with the account. */
  id: string
}

function linksOf(world: World): Link[] {
  const mail = world.read('mail').map(({ service, address }) => ({
    app: service === 'gmail' ? 'gmail' : 'microsoft_outlook_email',
    address,
  }))
  const calendars = world.read('calendar').map(({ service, address }) => ({
    app: service === 'google' ? 'google_calendar' : 'microsoft_outlook_calendar',
    address,
  }))
  const driveOwner = [...mail, ...calendars].find(({ app }) => /^g(mail|oogle)/.test(app))
  const drive =
    world.read('files').length > 0 && driveOwner
      ? [{ app: 'google_drive', address: driveOwner.address }]
      : []
  return [...mail, ...calendars, ...drive].map((link) => {
    const digest = createHash('sha256').update(`${link.app} ${link.address}`).digest('hex')
    return { ...link, id: `link_${digest.slice(0, 32)}` }
  })
}

const connectorId = (app: string) => `connector_${app}`

export function codexApps(world: World) {
  const { apps: states } = world.read('codex')
  return [...new Set(linksOf(world).map(({ app }) => app))].map((app) => ({
    id: connectorId(app),
    enabled: states[app] !== 'disabled',
    callable: states[app] === undefined,
  }))
}

/** The tools of all accounts, two accounts a page. */
export function codexToolPage(world: World, cursor: string | null) {
  const { items, next } = pageOf(linksOf(world), 2, cursor ?? undefined, 'tools')
  return {
    data: items.map((link) => ({ name: 'codex_apps', tools: toolsOf(link) })),
    nextCursor: next ?? null,
  }
}

function toolsOf({ app, id }: Link) {
  return Object.fromEntries(
    Object.entries(apps[app]!).map(([operation, { takes, changes }]) => {
      const name = `${app}.${operation}`
      const words = operation.replaceAll('_', ' ')
      return [
        name,
        {
          name,
          title: words,
          description: `${words[0]!.toUpperCase()}${words.slice(1)} in the connected account.`,
          inputSchema: {
            type: 'object',
            properties: Object.fromEntries(takes.map((argument) => [argument, {}])),
          },
          annotations: { readOnlyHint: !changes },
          _meta: { connector_id: connectorId(app), link_id: id },
        },
      ]
    }),
  )
}

export function callCodexTool(world: World, tool: string, input: Input, linkId: unknown) {
  const link = linksOf(world).find(({ id }) => id === linkId)
  if (!link) throw new SourceError(403, 'The account is no longer connected.')
  const found = apps[link.app]![tool.split('.')[1] ?? '']
  if (!found) throw new SourceError(404, `Unknown tool ${tool}`)
  return found.call(input, { world, tool, address: link.address })
}

function mailOf(messages: Mail[], id: string) {
  const mail = messages.find((each) => each.id === id)
  if (!mail) throw notFound()
  return mail
}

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
  const part = (mime_type: string, content: string) => {
    if (content.length <= inlineLetters) return { mime_type, body: { content }, parts: [] }
    const body = { attachment_id: `${id}:${mime_type}`, size: content.length }
    return { mime_type, body, parts: [], read_attachment_supported: true }
  }
  const header = (name: string, value: string) => ({ name, value })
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

function outlookPage(found: Mail[], from: number, size: number) {
  const end = from + size
  return {
    value: found.slice(from, end).map((mail) => outlookMessage(mail, false)),
    has_more: end < found.length,
    next_from_index: end,
  }
}
