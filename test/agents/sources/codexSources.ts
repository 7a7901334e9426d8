/*
 * Offers the tools of ChatGPT's apps for the accounts in a test world. linksOf derives one link
 * for each app and account, and everything else builds on it: the list of apps, the pages of tools
 * and the calls. A tool is listed with the id of its link, and callCodexTool needs that id back to
 * find the account. Links are worked out afresh on each call, so an account that has left the
 * world stops answering at once.
 */
import { createHash } from 'node:crypto'
import type { World } from '../World.ts'
import {
  calendarOf,
  googleEvent,
  occurrencesBetween,
  outlookEvent,
  searchRange,
} from './calendars.ts'
import { codexGmail } from './codexGmail.ts'
import { codexOutlook } from './codexOutlook.ts'
import { findFiles, readDriveFile } from './drive.ts'
import { noteSent, recipients } from './outbox.ts'
import {
  getProfile,
  type Input,
  notFound,
  pageOf,
  SourceError,
  type SourceTool,
} from './SourceTool.ts'

const googleCalendar: Record<string, SourceTool> = {
  get_profile: getProfile,
  search_events: {
    takes: ['time_min', 'time_max', 'timezone_str', 'max_results', 'next_page_token', 'query'],
    call(input, { world, address }) {
      const { time_min, time_max, max_results = 100, next_page_token, query = '' } = input
      const calendar = calendarOf(world, 'google', address)
      // Only the title is searched here, without regard to case. An empty query keeps all
      // occurrences in the range.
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
      // Cuts the suffix of an occurrence, so that abc_20250101 finds the entry abc.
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
      // The end may lie past the last event: slice then gives what is left, and has_more is false.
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

/**
 * The keys must cover each app name that linksOf gives, because toolsOf and callCodexTool look
 * them up without a check.
 */
const apps: Record<string, Record<string, SourceTool>> = {
  gmail: codexGmail,
  google_calendar: googleCalendar,
  google_drive: googleDrive,
  microsoft_outlook_email: codexOutlook,
  microsoft_outlook_calendar: outlookCalendar,
}

/** An account that the user has connected with an app of ChatGPT. */
interface Link {
  /**
   * A key of apps.
   */
  app: string
  /**
   * Handed to each tool call, where it picks the mailbox or calendar.
   */
  address: string
  /** Changes with the account. */
  id: string
}

function linksOf(world: World): Link[] {
  // Any service other than gmail is taken for Outlook.
  const mail = world.read('mail').map(({ service, address }) => ({
    app: service === 'gmail' ? 'gmail' : 'microsoft_outlook_email',
    address,
  }))
  const calendars = world.read('calendar').map(({ service, address }) => ({
    app: service === 'google' ? 'google_calendar' : 'microsoft_outlook_calendar',
    address,
  }))
  // Files have no account of their own, so Drive goes to the first Google account, with mail
  // before calendars. The pattern fits gmail and google_calendar but neither Microsoft app.
  // Without a Google account there is no Drive, even if there are files.
  const driveOwner = [...mail, ...calendars].find(({ app }) => /^g(mail|oogle)/.test(app))
  const drive =
    world.read('files').length > 0 && driveOwner
      ? [{ app: 'google_drive', address: driveOwner.address }]
      : []
  return [...mail, ...calendars, ...drive].map((link) => {
    // The same app and address give the same id each time, so an id from an earlier listing still
    // works in a later call. The app is part of the hash, which keeps mail and calendar of one
    // address apart.
    const digest = createHash('sha256').update(`${link.app} ${link.address}`).digest('hex')
    return { ...link, id: `link_${digest.slice(0, 32)}` }
  })
}

const connectorId = (app: string) => `connector_${app}`

/**
 * An app with several accounts is listed once. Without a stored state it is enabled and callable,
 * "disabled" makes it neither, and any other state leaves it enabled but not callable.
 */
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
  // Three links make a page of two and a page of one. A null cursor asks for the first page.
  const { items, next } = pageOf(linksOf(world), 2, cursor ?? undefined, 'tools')
  return {
    data: items.map((link) => ({ name: 'codex_apps', tools: toolsOf(link) })),
    nextCursor: next ?? null,
  }
}

/**
 * Two accounts of one app get tools of the same names, and only link_id in the metadata tells them
 * apart. A tool that does not declare changes is marked as read-only.
 */
function toolsOf({ app, id }: Link) {
  return Object.fromEntries(
    Object.entries(apps[app]!).map(([operation, { takes, changes }]) => {
      const name = `${app}.${operation}`
      // For search_email_ids the title is "search email ids" and the description "Search email ids
      // in the connected account."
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

/**
 * The link is checked before the tool, so a call with an outdated link gets 403 even if the tool
 * is unknown as well.
 */
export function callCodexTool(world: World, tool: string, input: Input, linkId: unknown) {
  const link = linksOf(world).find(({ id }) => id === linkId)
  if (!link) throw new SourceError(403, 'The account is no longer connected.')
  // The app comes from the link, and the name gives only the operation: gmail.send_draft leads to
  // send_draft. A name without a dot finds no operation and ends in the 404.
  const found = apps[link.app]![tool.split('.')[1] ?? '']
  if (!found) throw new SourceError(404, `Unknown tool ${tool}`)
  return found.call(input, { world, tool, address: link.address })
}
