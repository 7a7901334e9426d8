import { compareTexts } from '../compareTexts.ts'
import { type EmailTriageRecord, triageDispositionSchema } from '../records/emailTriage.ts'

export type TriageOrder = 'priority' | 'newest' | 'oldest'

/** In the order in which they are shown: what needs attention always comes first. */
export function sortEmailTriageItems<Item extends Pick<EmailTriageRecord, 'classification'>>(
  items: readonly (Item & { thread: Pick<EmailTriageRecord['thread'], 'threadId' | 'latestAt'> })[],
  order: TriageOrder = 'priority',
) {
  const direction = order === 'oldest' ? -1 : 1
  return items.toSorted(
    (a, b) =>
      placeOf(a) - placeOf(b) ||
      (order === 'priority' ? rankOf(a) - rankOf(b) : 0) ||
      direction * (Date.parse(b.thread.latestAt) - Date.parse(a.thread.latestAt)) ||
      compareTexts(a.thread.threadId, b.thread.threadId),
  )
}

type Judged = Pick<EmailTriageRecord, 'classification'>

function placeOf({ classification }: Judged) {
  return triageDispositionSchema.options.indexOf(classification?.disposition ?? 'not-surfaced')
}

function rankOf({ classification }: Judged) {
  return classification?.rank ?? Number.MAX_SAFE_INTEGER
}
