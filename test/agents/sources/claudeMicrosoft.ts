/*
 * Answers Claude's Microsoft 365 tools from the Outlook mailbox and calendar of a test world. The
 * two searches give each hit a uri with its encoded id, and read_resource takes such a uri apart
 * again to find the same message or occurrence. The form of those uris is therefore shared between
 * the searches and the reader, and has to change in all of them together. Sending goes through the
 * outbox.
 */
import { calendarOf, occurrencesBetween, outlookEvent, searchRange } from './calendars.ts'
import { addressOf, readMailbox } from './mailbox.ts'
import { recipients, sendMail } from './outbox.ts'
import { outlookFolders, outlookMessage } from './outlookMail.ts'
import { notFound, SourceError, type SourceTool } from './SourceTool.ts'

/** Microsoft 365 as Claude's connector offers it: mail, calendar and who the user is. */
export const claudeMicrosoft: Record<string, SourceTool> = {
  get_me: {
    takes: [],
    call(_, { world }) {
      // The mail account comes first, and the calendar is asked only if there is none. An account
      // without a name shows its address instead.
      const { address, name = address } =
        world.read('mail').find(({ service }) => service === 'outlook') ??
        calendarOf(world, 'outlook')
      return { displayName: name, mail: address, userPrincipalName: address }
    },
  },
  outlook_email_search: {
    takes: [
      'query',
      'sender',
      'recipient',
      'folderName',
      'mailboxOwnerEmail',
      'afterDateTime',
      'beforeDateTime',
      'order',
      'limit',
      'offset',
      'cursor',
    ],
    call(input, { world }) {
      const { query = '', sender = '', recipient = '', folderName, order, limit = 10 } = input
      // These defaults leave the range open on both sides in practice: 0 is the start of 1970. The
      // lower bound is included and the upper one is not.
      const { afterDateTime = 0, beforeDateTime = '2200-01-01' } = input
      // A named folder wins. Without one, asking for an order narrows the search to the Inbox.
      // When no folder comes out of this, the filter below takes everything but drafts.
      const folder = outlookFolders[folderName ?? (order ? 'Inbox' : '')]
      if (folderName && !folder) throw notFound()
      // Ignores case and treats missing text as empty. Any text includes an empty part, so a query
      // or sender that is left out rules out nothing.
      const holds = (text: string | null | undefined, part: string) =>
        (text ?? '').toLowerCase().includes(part.toLowerCase())
      const found = readMailbox(world, 'outlook').messages.filter(
        (mail) =>
          (folder ? mail.folder === folder : mail.folder !== 'drafts') &&
          [mail.subject, mail.text, mail.html].some((text) => holds(text, query)) &&
          holds(mail.from, sender) &&
          [...mail.to, ...mail.cc].some((person) => holds(person, recipient)) &&
          new Date(mail.at) >= new Date(afterDateTime) &&
          new Date(mail.at) < new Date(beforeDateTime),
      )
      // Newest first is the default, also when no order is given. Filtering has made a new array,
      // so the mailbox keeps its order.
      if (order !== 'oldest') found.reverse()
      // The connector gives the next offset, but always answers with the first page.
      return {
        value: found.slice(0, limit).map((mail) => ({
          uri: `mail:///messages/${encodeURIComponent(mail.id)}`,
          ...outlookMessage(mail, false),
        })),
        ...(found.length > limit && { nextOffset: limit }),
      }
    },
  },
  read_resource: {
    takes: ['uri', 'startPage', 'endPage'],
    call({ uri }, { world }) {
      const [, kind, encodedId = ''] = /^(mail|calendar):\/\/\/\w+\/([^?#]+)/.exec(uri) ?? []
      const id = decodeURIComponent(encodedId)
      if (kind === 'mail') {
        const mail = readMailbox(world, 'outlook').messages.find((each) => each.id === id)
        if (mail) return { uri, ...outlookMessage(mail, true) }
      }
      if (kind === 'calendar') {
        const calendar = calendarOf(world, 'outlook')
        // The id belongs to an occurrence and not to a stored entry, so the calendar has to be
        // expanded, over the range searchRange gives without arguments, before it can be compared.
        const event = occurrencesBetween(calendar, ...searchRange()).find((each) => each.id === id)
        if (event) return { uri, ...outlookEvent(event, calendar) }
      }
      throw notFound()
    },
  },
  outlook_calendar_search: {
    takes: [
      'query',
      'afterDateTime',
      'beforeDateTime',
      'attendee',
      'organizer',
      'calendarName',
      'limit',
      'offset',
      'order',
    ],
    call(input, { world }) {
      const { query = '*', attendee = '', organizer = '', limit = 10, offset = 0 } = input
      // A limit of 25 still passes, and 26 is refused before the calendar is read.
      if (limit > 25) throw new SourceError(400, 'Invalid argument: limit')
      const calendar = calendarOf(world, 'outlook')
      const range = searchRange(input.afterDateTime, input.beforeDateTime)
      // The query is matched with regard to case, and a star lets everything through. An event
      // without an organizer counts as the calendar owner's. Attendees are checked only on
      // request, as events without any would otherwise drop out.
      const found = occurrencesBetween(calendar, ...range).filter(
        ({ entry }) =>
          (query === '*' || `${entry.title} ${entry.description}`.includes(query)) &&
          (entry.organizer ?? calendar.address).includes(organizer) &&
          (!attendee || (entry.attendees ?? []).some((person) => person.includes(attendee))),
      )
      // With 25 hits, offset 10 and limit 10, this gives hits 10 to 19 and nextOffset 20. The page
      // from 20 ends at 30, past the last hit, and names no further offset.
      const end = offset + limit
      return {
        value: found.slice(offset, end).map((event) => ({
          uri: `calendar:///events/${encodeURIComponent(event.id)}`,
          ...outlookEvent(event, calendar),
        })),
        ...(end < found.length && { nextOffset: end }),
      }
    },
  },
  outlook_send_mail: {
    takes: ['to', 'cc', 'bcc', 'subject', 'body'],
    changes: true,
    isRare: true,
    call({ to, cc, bcc, subject = '', body = '' }, { world, tool }) {
      const box = readMailbox(world, 'outlook')
      const people = { to: recipients(to), cc: recipients(cc), bcc: recipients(bcc) }
      return {
        id: sendMail(world, box, tool, { ...people, subject, text: body }),
        from: addressOf(box.address),
      }
    },
  },
}
