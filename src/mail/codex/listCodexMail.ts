/*
 * Asks a mailbox for one page of message ids and for the place where the next page begins. Gmail
 * and Outlook differ in how they name a period and a position, and both are brought to the same
 * MailPage. The caller passes the returned cursor back in its next request until it is null. An
 * answer whose messages can't be identified fails as a whole.
 */
import { routineBatchSize } from '../../runtime/stages/routineBatchSize.ts'
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MailScanRequest } from '../MailSource.ts'
import { firstText } from '../threads/extractMailBody.ts'

/** Calls an operation of the mailbox's app and answers its value. */
export type AskMailbox = (
  operation: string,
  input: Record<string, unknown>,
) => Promise<Record<string, unknown>>

/**
 * The cursor is a token from Gmail but a count of skipped messages for Outlook, so it is of use
 * only to the mailbox that gave it.
 */
interface MailPage {
  messageIds: string[]
  cursor: string | null
  /** As the app gave it: the messages may already be described there. */
  answer: Record<string, unknown>
}

const largestPage = 100

/** Lists one page of what came in, or of what a search finds. */
export function listCodexMail(request: MailScanRequest, ask: AskMailbox): Promise<MailPage> {
  return request.account.provider === 'gmail' ? listGmail(request, ask) : listOutlook(request, ask)
}

async function listGmail(request: MailScanRequest, ask: AskMailbox) {
  const { query, since, through, cursor } = request
  // Gmail's search takes whole seconds: 2030-05-01T00:00:00Z becomes after:1903824000. Rounding
  // down keeps a start within a second from skipping mail of that second.
  const seconds = (time: string) => Math.floor(Date.parse(time) / 1000)
  const period = `after:${seconds(since)}${through ? ` before:${seconds(through)}` : ''}`
  // A query replaces the period entirely; since and through then play no part.
  const answer = await ask('search_email_ids', {
    query: query ?? period,
    max_results: pageSizeOf(request),
    next_page_token: cursor ?? '',
  })
  const next = firstText(answer.next_page_token, answer.nextPageToken)
  return { messageIds: listedIds(answer), cursor: next ?? null, answer }
}

async function listOutlook(request: MailScanRequest, ask: AskMailbox) {
  const { query, since, through, cursor } = request
  const size = pageSizeOf(request)
  // No cursor means 0. A Gmail token or other text becomes NaN and is refused, as is a negative
  // number.
  const offset = Number(cursor ?? 0)
  if (!Number.isSafeInteger(offset) || offset < 0) {
    const message = 'The saved mail page is invalid. Refresh mail to continue.'
    throw new ProductError('validation-failed', message)
  }
  const until = through ? ` and receivedDateTime lt ${through}` : ''
  // Oldest first, so mail that arrives between two pages joins the end and doesn't shift the
  // offsets. A search gets neither this order nor the period.
  const answer = query
    ? await ask('search_messages', { query, size, from_index: offset })
    : await ask('list_messages', {
        top: size,
        skip: offset,
        filter: `receivedDateTime ge ${since}${until} and isDraft eq false`,
        order_by: 'receivedDateTime asc',
      })
  const messageIds = listedIds(answer)
  const given = nextIndexOf(answer)
  // The app's own position counts only if it leads further. With offset 50, 50 ids and no such
  // position, the next page begins at 100.
  const next = given !== undefined && given > offset ? given : offset + messageIds.length
  // A full page suggests more even if the app doesn't say so. If it was the last, one further
  // request finds nothing, the offset stays put and the cursor becomes null.
  const hasMore =
    answer.has_more === true ||
    [answer.next_link, answer['@odata.nextLink']].some(Boolean) ||
    messageIds.length === size
  // A page that doesn't lead on would be asked for again for ever.
  return { messageIds, cursor: hasMore && next > offset ? `${next}` : null, answer }
}

/**
 * Numbers written as text, fractions and missing values all give undefined.
 */
export function nextIndexOf({ next_from_index }: Record<string, unknown>) {
  return Number.isSafeInteger(next_from_index) ? (next_from_index as number) : undefined
}

/**
 * A request for 250 threads is cut to 100, and one without a number takes 50, before
 * routineBatchSize has its say.
 */
function pageSizeOf({ maximumThreads = 50, execution }: MailScanRequest) {
  return routineBatchSize(execution?.recoveryStrategy, Math.min(maximumThreads, largestPage))
}

/**
 * Takes the first field that is an array. An empty array is a valid page, while no array at all is
 * an error.
 */
function listedIds({ message_ids, messages, value, emails, results }: Record<string, unknown>) {
  const entries = [message_ids, messages, value, emails, results].find(Array.isArray)
  if (!entries) {
    throw new ProductError('validation-failed', 'Mail returned no recognizable message list.')
  }
  // An entry may be a bare id or an object with one. One without an id fails the page, since the
  // cursor would otherwise move past that message unnoticed.
  return entries.map((entry: unknown) => {
    const id = firstText(entry, asMap(entry)?.id)
    if (id) return id
    throw new ProductError('validation-failed', 'Mail returned incomplete message identities.')
  })
}
