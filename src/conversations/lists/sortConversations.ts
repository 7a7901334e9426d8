/*
 * Sorts conversations by pin, title, time and id, in that turn, and tells whether one place lies
 * behind another. Both go through the same reduced place, so a page cursor is judged by the order
 * that the list was sorted in.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import type { ConversationSort } from '../../shared/records/conversationArrangement.ts'
import type { ConversationRecord } from '../../shared/records/conversations.ts'
import type { ConversationDescriptor } from '../store/ConversationStore.ts'

/** What decides a conversation's place in a list. */
export type PlaceFields = Pick<
  ConversationRecord,
  'conversationId' | 'pinnedAt' | 'updatedAt' | 'title'
>

export interface ConversationOrder {
  sort: ConversationSort
  prioritizePinned: boolean
}

export function sortConversations(rows: ConversationDescriptor[], order: ConversationOrder) {
  // Worked out once for each row, which a sort compares a dozen times.
  return rows
    .map((row) => ({ row, place: placeOf(row.metadata, order) }))
    .sort((a, b) => comparePlaces(a.place, b.place))
    .map(({ row }) => row)
}

export function comesAfter(a: PlaceFields, b: PlaceFields, order: ConversationOrder) {
  return comparePlaces(placeOf(a, order), placeOf(b, order)) > 0
}

function placeOf(
  { conversationId, pinnedAt, updatedAt, title }: PlaceFields,
  { sort, prioritizePinned }: ConversationOrder,
) {
  // A field that the order does not use is the same for all rows, so the comparison passes on to
  // the next one.
  const time = sort === 'title' ? 0 : Date.parse(updatedAt)
  return {
    pinnedAt: (prioritizePinned && pinnedAt) || '',
    title: sort === 'title' ? title.normalize('NFKD').toLocaleLowerCase() : '',
    time: sort === 'recent' ? -time : time,
    conversationId,
  }
}

type Place = ReturnType<typeof placeOf>

/**
 * The id comes last to settle ties, so equal titles or times keep a fixed order from page to page.
 * For 'recent' the times 100 and 300 became -100 and -300, which puts 300 first.
 */
function comparePlaces(a: Place, b: Place) {
  return (
    // The one pinned last comes first.
    compareTexts(b.pinnedAt, a.pinnedAt) ||
    compareTexts(a.title, b.title) ||
    a.time - b.time ||
    compareTexts(a.conversationId, b.conversationId)
  )
}
