import { LongWork } from '../../../shared/node/LongWork.ts'
import { reviewItemId } from '../state/recoveryItems.ts'
import { isReviewed, type ThreadHead } from '../state/ThreadHead.ts'
import type { TriageContext } from '../TriageContext.ts'

const dayMs = 24 * 60 * 60_000

interface Asked {
  now: Date
  /** Reviews that have failed in this check. */
  failedIds: ReadonlySet<string>
  /** Reviews that have failed in earlier ones: they come last, or they could hold up all others for ever. */
  troubledIds: ReadonlySet<string>
  /** A thread that was judged since then isn't judged again because of its memories. */
  judgedSince: string | null
  /** More aren't needed now. */
  limit: number
}

/**
 * The threads to judge next: those that never were as they are now, then those judged a day ago, then
 * those about which the memory says something else by now.
 */
export async function findDueReviews(
  { memories }: Pick<TriageContext, 'memories'>,
  heads: readonly ThreadHead[],
  { now, failedIds, troubledIds, judgedSince, limit }: Asked,
): Promise<ThreadHead[]> {
  const open = heads
    .map((head) => ({ head, id: reviewItemId(head.accountIdentity, head.threadId) }))
    .filter(({ id }) => !failedIds.has(id))
    .map(({ head, id }) => ({ head, trouble: Number(troubledIds.has(id)) }))
    .sort((a, b) => a.trouble - b.trouble || timeOf(b.head) - timeOf(a.head))
    .map(({ head }) => head)
  const isOld = ({ classifiedAt }: ThreadHead) =>
    classifiedAt === null || Math.abs(now.getTime() - Date.parse(classifiedAt)) >= dayMs
  const due = open.filter((head) => !isReviewed(head))
  due.push(...open.filter((head) => isReviewed(head) && isOld(head)))
  if (due.length >= limit) return due

  const prepared = await memories.prepare()
  const work = new LongWork()
  for (const head of open) {
    const { classifiedAt, keywords, contextRevision } = head
    const isRecent = judgedSince && classifiedAt && classifiedAt >= judgedSince
    if (!isReviewed(head) || isOld(head) || isRecent) continue
    if (work.isPauseDue) await work.pause()
    if (memories.select(keywords, prepared).revision !== contextRevision) due.push(head)
    if (due.length >= limit) break
  }
  return due
}

function timeOf({ latestAt }: ThreadHead) {
  return Date.parse(latestAt)
}
