import { compareTexts } from '../compareTexts.ts'
import { type EmailTriageRecord, triageDispositionSchema } from '../records/emailTriage.ts'

export type TriageOrder = 'priority' | 'newest' | 'oldest'

type Sortable = Pick<EmailTriageRecord, 'classification'> & {
  thread: Pick<EmailTriageRecord['thread'], 'threadId' | 'latestAt'>
}

/** In the order in which they are shown: what needs attention always comes first. */
export function sortEmailTriageItems<Item extends Sortable>(
  items: readonly Item[],
  order: TriageOrder = 'priority',
): Item[] {
  const direction = order === 'oldest' ? -1 : 1
  return items
    .map((item) => {
      const { classification, thread } = item
      const { disposition = 'not-surfaced', rank = Number.MAX_SAFE_INTEGER } = classification ?? {}
      const place = triageDispositionSchema.options.indexOf(disposition)
      return { item, place, rank: order === 'priority' ? rank : 0, at: Date.parse(thread.latestAt) }
    })
    .sort(
      (a, b) =>
        a.place - b.place ||
        a.rank - b.rank ||
        direction * (b.at - a.at) ||
        compareTexts(a.item.thread.threadId, b.item.thread.threadId),
    )
    .map(({ item }) => item)
}
