/*
 * Offers the reading tools of Claude's connectors and checks the arguments meant for them. A
 * single table holds a zod schema per connector tool, which serves twice: as the JSON schema that
 * tools() hands out and as the check in validateSourceArguments, so what is advertised and what is
 * accepted stay the same. Browser tools are built from a separate list of names, have an open
 * schema and pass unchecked. The names for one connector can also be had without building any
 * definitions, with its identity lookup added.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ProviderSources, SourceToolDefinition } from '../tools/sourcePorts.ts'
import { identityLookups } from './accounts/findOwnAddresses.ts'
import { claudeBrowserToolNames } from './browserResearch.ts'

/**
 * One native tool. Several connectorIds make it appear once for each of them, under the same name.
 */
interface SourceTool {
  name: string
  connectorIds: string[]
  description: string
  input: z.ZodObject
}

/**
 * Lets an empty string through; hasOpposedFilters later treats that as if the filter were missing.
 */
const text = (description: string) => z.string().optional().describe(description)
/**
 * For ids and URIs, without which the call has no target: a missing or empty value fails, though a
 * blank one such as " " passes.
 */
const requiredText = (description: string) => z.string().min(1).describe(description)
/**
 * Both bounds are included, and nothing is converted: with 1 to 50, the number 50 passes, while
 * 51, 2.5 and the string "5" fail.
 */
const whole = (from: number, to: number, description: string) =>
  z.number().int().min(from).max(to).optional().describe(description)
/**
 * Unlike whole, this takes fractions and appears as "number" instead of "integer" in the JSON
 * schema.
 */
const amount = (from: number, to: number, description: string) =>
  z.number().min(from).max(to).optional().describe(description)
/**
 * The description is passed in because what gets sorted, and what sorting excludes, differs
 * between mail and calendar.
 */
const order = (description: string) => z.enum(['newest', 'oldest']).optional().describe(description)

/**
 * Shared by get_message and get_thread, so a change here alters the schema of both.
 */
const messageFormat = z
  .enum([
    'MESSAGE_FORMAT_UNSPECIFIED',
    'MINIMAL',
    'FULL_CONTENT',
    'METADATA_ONLY',
    'PLAIN_TEXT',
    'RAW',
  ])
  .optional()
  .describe(
    'Use PLAIN_TEXT for the readable body, METADATA_ONLY for metadata, or FULL_CONTENT for all fields. Drafts are excluded.',
  )

/**
 * Used both in the table and in validateSourceArguments. The check for opposed filters hangs on
 * this name, so the two must not drift apart.
 */
const searchOutlook = 'mcp__claude_ai_Microsoft_365__outlook_email_search'

/** What Claude's connectors offer for reading, with all that a model gets wrong without being told. */
const sourceTools: SourceTool[] = [
  {
    name: 'mcp__claude_ai_Microsoft_365__get_me',
    connectorIds: ['microsoft-mail'],
    description:
      'Read the identity of the connected Microsoft account through Claude. Takes no arguments.',
    input: z.strictObject({}),
  },
  {
    name: searchOutlook,
    connectorIds: ['microsoft-mail'],
    description:
      "Search Microsoft Mail metadata through the connected Claude account. For the newest inbox message use {folderName: 'Inbox', order: 'newest', limit: 1}. Read full content with read_resource using the returned mail URI. Follow nextOffset or nextCursor for additional pages. Do not mix query with sender/date filters when folderName or mailboxOwnerEmail is set.",
    input: z.strictObject({
      query: text(
        'Free text in subject, body or attachments. Omit when sorting by date; do not use Gmail folder operators.',
      ),
      sender: text('Filter by sender email.'),
      recipient: text(
        'Filter recipients. Cannot combine with folderName, mailboxOwnerEmail or order.',
      ),
      folderName: text(
        'Named mail folder, such as Inbox or Sent Items. Omit to search all folders.',
      ),
      mailboxOwnerEmail: z
        .email()
        .optional()
        .describe(
          'Only for an explicitly requested delegated mailbox. Omit for the connected account.',
        ),
      afterDateTime: text('Lower received-date filter; ISO or natural-language date.'),
      beforeDateTime: text('Upper received-date filter; ISO or natural-language date.'),
      order: order(
        'Sort by received date. Without folderName this searches Inbox. Cannot combine with query or recipient.',
      ),
      limit: amount(1, 25, 'Maximum messages to return, up to 25.'),
      offset: amount(0, 1000, 'Start at zero; continue with the returned nextOffset.'),
      cursor: text(
        'Pass a returned nextCursor unchanged, omitting offset. Other filters are ignored when cursor is supplied.',
      ),
    }),
  },
  {
    name: 'mcp__claude_ai_Microsoft_365__read_resource',
    connectorIds: ['microsoft-mail', 'microsoft-calendar'],
    description:
      'Read full Microsoft resource content through Claude using a verified resource URI returned by search. For events, preserve the returned dateTime and timeZone together.',
    input: z.strictObject({
      uri: requiredText(
        'Use the URI returned by a verified search unchanged: mail:///messages/{messageId} or calendar:///events/{eventId}, including any owner query parameter. Do not use a conversation ID or an HTTPS URL.',
      ),
      startPage: whole(
        1,
        100_000,
        'For paginated file documents only; ignored for mail/calendar resources.',
      ),
      endPage: whole(
        1,
        100_000,
        'Last document page, inclusive and at least startPage; ignored for mail/calendar resources.',
      ),
    }),
  },
  {
    name: 'mcp__claude_ai_Gmail__list_labels',
    connectorIds: ['gmail'],
    description:
      'List labels from the connected Gmail account through Claude. Use returned label IDs in label: search filters. An empty object response means no matching items.',
    input: z.strictObject({}),
  },
  {
    name: 'mcp__claude_ai_Gmail__search_threads',
    connectorIds: ['gmail'],
    description:
      "Search Gmail threads through Claude. For a bounded inbox search use {query: 'in:inbox', pageSize: 1}. Use get_thread or get_message with returned IDs for full content. Drafts are excluded. An empty object response means zero matches, not an error. Follow nextPageToken for more results.",
    input: z.strictObject({
      query: text(
        'Gmail search syntax, such as in:inbox, from:ada@example.com, after:2030/05/01 before:2030/05/08. Use only verified label IDs with label:.',
      ),
      pageSize: whole(1, 50, 'Maximum threads per page, default 20, up to 50.'),
      pageToken: text('Continue with the returned nextPageToken unchanged.'),
      view: z
        .enum(['THREAD_VIEW_UNSPECIFIED', 'THREAD_VIEW_METADATA_ONLY', 'THREAD_VIEW_MINIMAL'])
        .optional()
        .describe(
          'MINIMAL (default) includes subject and snippet; METADATA_ONLY omits them. Neither returns full bodies.',
        ),
      includeTrash: z
        .boolean()
        .optional()
        .describe('Include threads from Trash; false by default.'),
    }),
  },
  {
    name: 'mcp__claude_ai_Gmail__get_message',
    connectorIds: ['gmail'],
    description:
      'Read one Gmail message through Claude using its verified message ID. Use messageFormat: PLAIN_TEXT for readable content. Drafts are excluded.',
    input: z.strictObject({
      messageId: requiredText(
        'Verified message ID returned by this Gmail account; not a thread ID.',
      ),
      messageFormat,
    }),
  },
  {
    name: 'mcp__claude_ai_Gmail__get_thread',
    connectorIds: ['gmail'],
    description:
      'Read a Gmail conversation and its messages through Claude using the returned thread ID. Use messageFormat: PLAIN_TEXT for readable content. Draft messages are excluded.',
    input: z.strictObject({
      threadId: requiredText(
        'Verified thread ID returned by this Gmail account; not a message ID.',
      ),
      messageFormat,
    }),
  },
  {
    name: 'mcp__claude_ai_Google_Calendar__list_events',
    connectorIds: ['google-calendar'],
    description:
      'Read Google Calendar events through Claude. Use startTime/endTime for requested date ranges and pageSize/pageToken for paging. These are native connector arguments: timeMin, timeMax, maxResults and singleEvents are not supported. Include all eventType values when the request covers every type of event. Open-ended keyword searches on the primary calendar require the native search_events tool, which this bridge does not expose.',
    input: z.strictObject({
      calendarId: text("Verified calendar ID; omit for the connected account's primary calendar."),
      startTime: text(
        'ISO 8601 lower time bound when the user requests a time range; earlier than endTime.',
      ),
      endTime: text(
        'ISO 8601 upper time bound for a requested time range or past search; later than startTime.',
      ),
      eventType: z
        .array(
          z.enum([
            'EVENT_TYPE_UNSPECIFIED',
            'DEFAULT',
            'OUT_OF_OFFICE',
            'FOCUS_TIME',
            'WORKING_LOCATION',
            'BIRTHDAY',
            'FROM_GMAIL',
          ]),
        )
        .optional()
        .describe(
          'Event types to include. Without this field, birthdays and working-location events are excluded.',
        ),
      eventTypeFilter: z
        .array(z.string())
        .optional()
        .describe('Deprecated native field; use eventType instead.'),
      fullText: text(
        'Case-insensitive terms matched with AND across title, description, location and attendees.',
      ),
      orderBy: z
        .enum(['default', 'startTime', 'startTimeDesc', 'lastModified'])
        .optional()
        .describe('Event ordering; startTime lists earliest first.'),
      pageSize: whole(1, 250, 'Maximum events per page, default 100, up to 250.'),
      pageToken: text('Continue with the returned nextPageToken unchanged.'),
      timeZone: text(
        'IANA time zone, such as America/New_York; defaults to the calendar time zone.',
      ),
    }),
  },
  {
    name: 'mcp__claude_ai_Microsoft_365__outlook_calendar_search',
    connectorIds: ['microsoft-calendar'],
    description:
      'Search Outlook Calendar through Claude. For a requested date range use query: *, afterDateTime, beforeDateTime, limit and offset: 0. Filters combine with AND; maximum date span is five years. Follow nextOffset and read returned calendar URIs for full details. Returned dateTime values are wall-clock times in the accompanying timeZone; do not reinterpret them as UTC.',
    input: z.strictObject({
      query: text('Text in subject, body or location. Use * for all events in a date range.'),
      afterDateTime: text(
        'Events starting after this time; ISO or natural-language date. Defaults to one year ago.',
      ),
      beforeDateTime: text(
        'Events ending before this time; ISO or natural-language date. Defaults to one year from now.',
      ),
      attendee: text('Full or partial attendee email filter.'),
      organizer: text('Full or partial organizer email filter.'),
      calendarName: text('Specific calendar name; omit for the default calendar.'),
      calendarOwnerEmail: z
        .email()
        .optional()
        .describe(
          'Only for an explicitly requested delegated/shared calendar. Omit for the connected account.',
        ),
      limit: amount(1, 25, 'Maximum events per page, default 10, up to 25.'),
      offset: amount(0, 1000, 'Start at 0; continue with the returned nextOffset.'),
      order: order(
        'Sort by event start time, latest or earliest first. Sorting uses the date-range filters.',
      ),
    }),
  },
]

/** Claude's agent alone reaches them, so that a run of its own makes each call. */
export const claudeSources: ProviderSources = {
  // Nine table entries give ten definitions, since read_resource serves mail and calendar; the
  // browser tools follow. browserTools is declared further down as a const, which works because it
  // is read inside functions and not while the module loads.
  async tools() {
    return [...sourceTools.flatMap(defineTool), ...browserTools]
  },

  // Returns the arguments to call with or throws a ProductError. The fields are checked one by one
  // first, then, for the Outlook search, their combination.
  validateSourceArguments(toolName, input) {
    const tool = sourceTools.find(({ name }) => name === toolName)
    // Tools outside the table, the browser's among them, have no schema to be held against, so
    // their input goes on unchanged.
    if (!tool) return input
    // The schemas are strict, so an unknown key is an error and is not dropped in silence:
    // maxResults for list_events fails here, where pageSize is the accepted field.
    const given = tool.input.safeParse(input)
    if (!given.success) {
      // The message names the way to the right schema but not the field at fault; that stays in
      // the cause.
      throw new ProductError(
        'validation-failed',
        "Source arguments are invalid. Use connector_tool_list for this tool's native schema, including its required identifiers, enum values and paging fields.",
        {},
        { cause: given.error },
      )
    }
    // A schema judges fields singly, so {query: "invoice", order: "newest"} gets past it and is
    // stopped here. Running after the parse, this can count on known keys with values of the right
    // type.
    if (toolName === searchOutlook && hasOpposedFilters(given.data)) {
      throw new ProductError(
        'validation-failed',
        'Microsoft Mail filters cannot be combined that way. For newest inbox mail use folderName: Inbox, order: newest, limit: 1, without query or recipient. Use a returned cursor without offset.',
      )
    }
    // The schemas set no defaults and convert nothing, so a field left out stays out and the
    // connector applies its own default.
    return given.data
  },
}

/** The tools that are there before any run has seen them. */
export function knownClaudeTools(connectorId: string) {
  // The browser has no entry in the table and no identity lookup, so its names come straight from
  // its own list.
  if (connectorId === 'browser-research') return browserTools.map(({ name }) => name)
  const names = sourceTools
    .filter(({ connectorIds }) => connectorIds.includes(connectorId))
    .map(({ name }) => name)
  // Adds what the table lacks: list_calendars for google-calendar, and get_me for
  // microsoft-calendar, since the table lists that one under mail alone. A connector unknown to
  // both gets an empty list.
  const lookup = identityLookups[connectorId]
  return lookup ? [...names, lookup.toolName] : names
}

function defineTool({ name, connectorIds, description, input }: SourceTool) {
  // read_resource becomes two definitions that differ in connectorId alone, so a name by itself
  // does not identify a definition. The schema is written out for the input side, as a caller has
  // to fill it in; strict objects turn into additionalProperties: false, which tells the model
  // beforehand that extra keys are refused.
  return connectorIds.map(
    (connectorId): SourceToolDefinition => ({
      name,
      description,
      connectorId,
      inputSchema: z.toJSONSchema(input, { io: 'input' }),
      runtimeProviderId: 'anthropic',
      readOnly: true,
    }),
  )
}

/**
 * The open schema leaves the arguments to the browser tool itself. readOnly agrees with
 * classifyTool, which gives every name in claudeBrowserTools the access "read"; a tool added to
 * that list therefore counts as reading in both places.
 */
const browserTools = claudeBrowserToolNames.map(
  (name): SourceToolDefinition => ({
    name,
    description:
      "Research a public page through Claude's browser connection. Supply the native browser tool arguments; page operations require a verified numeric tabId.",
    inputSchema: { type: 'object', additionalProperties: true },
    connectorId: 'browser-research',
    runtimeProviderId: 'anthropic',
    readOnly: true,
  }),
)

/** The connector would answer such a search with nothing, or with other mail. */
function hasOpposedFilters(given: Record<string, unknown>) {
  // True as soon as one of the names holds a value. An empty string counts as absent, so {query:
  // "", order: "newest"} is allowed.
  const has = (...names: string[]) => names.some((name) => Boolean(given[name]))
  // Naming a folder and naming another owner's mailbox bring the same limits, so they are treated
  // as one case.
  const isInFolder = has('folderName', 'mailboxOwnerEmail')
  // One rule is enough to refuse the search. {folderName: "Inbox", query: "invoice"} passes, but
  // adding a sender trips the third rule. The offset is compared with undefined because 0 is a
  // real value: a cursor with offset 0 is refused too, which a test for truth would miss.
  return (
    (has('order') && has('query', 'recipient')) ||
    (isInFolder && has('recipient')) ||
    (isInFolder && has('query') && has('sender', 'afterDateTime', 'beforeDateTime')) ||
    (has('cursor') && given.offset !== undefined)
  )
}
