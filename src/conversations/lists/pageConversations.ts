/*
 * Cuts one page out of rows that must already be sorted by the given order, and makes the cursor
 * for the next. The cursor holds the place of the page's last row and the order it was made in.
 * When it comes back it must have the right shape and the same order, and the page then begins
 * behind that row.
 */
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { conversationSortSchema } from '../../shared/records/conversationArrangement.ts'
import type { ConversationDescriptor } from '../store/ConversationStore.ts'
import { type ConversationOrder, comesAfter, type PlaceFields } from './sortConversations.ts'

/** Describes the last row of a page, so that the next one begins behind it even when it is gone. */
const cursorSchema = z.object({
  version: z.literal(1),
  sort: conversationSortSchema,
  prioritizePinned: z.boolean(),
  conversationId: z.string(),
  pinnedAt: z.string().nullable(),
  updatedAt: z.string(),
  title: z.string(),
})

/** One page of sorted conversations. */
export function pageConversations(
  rows: ConversationDescriptor[],
  { cursor, limit }: { cursor: string | null; limit: number },
  order: ConversationOrder,
) {
  const start = cursor === null ? 0 : startBehind(decodeConversationCursor(cursor, order))
  const items = rows.slice(start, start + limit)
  const last = items.at(-1)
  // With 25 rows, a start of 20 and a limit of 10, five items are left: 20 + 5 is not below 25, so
  // there is no further cursor.
  const hasMore = start + items.length < rows.length
  const nextCursor = hasMore && last ? encodeConversationCursor(last.metadata, order) : null
  return { items, nextCursor }

  function startBehind(last: PlaceFields) {
    const index = rows.findIndex(({ metadata }) => metadata.conversationId === last.conversationId)
    // A row that is still listed counts where it stands now, even if it has moved since.
    if (index >= 0) return index + 1
    const next = rows.findIndex(({ metadata }) => comesAfter(metadata, last, order))
    // When nothing comes behind the lost row, the page is empty and has no cursor.
    return next < 0 ? rows.length : next
  }
}

function encodeConversationCursor(
  { conversationId, pinnedAt, updatedAt, title }: PlaceFields,
  { sort, prioritizePinned }: ConversationOrder,
) {
  const cursor = { version: 1, sort, prioritizePinned, conversationId, pinnedAt, updatedAt, title }
  return Buffer.from(JSON.stringify(cursor)).toString('base64url')
}

function decodeConversationCursor(text: string, { sort, prioritizePinned }: ConversationOrder) {
  try {
    const cursor = cursorSchema.parse(JSON.parse(Buffer.from(text, 'base64url').toString('utf8')))
    if (cursor.sort === sort && cursor.prioritizePinned === prioritizePinned) return cursor
  } catch {
    // Refused below, like the cursor of another order.
  }
  throw new ProductError(
    'validation-failed',
    'The conversation page cursor is invalid or no longer matches the current sort',
  )
}
