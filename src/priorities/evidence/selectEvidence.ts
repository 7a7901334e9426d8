/*
 * Narrows the records down to a bounded set of evidence items and the results that belong to them.
 * Without ids, each kind has its own limit, together at most 30 threads, 30 events, 5 briefs and
 * 10 tasks, or 75 items. With ids, the number of ids takes the place of these limits.
 */
import type { BriefingSnapshot } from '../../shared/records/briefing.ts'
import type { CalendarEvent } from '../../shared/records/calendar.ts'
import type { TodayObligations } from '../../shared/records/tasks.ts'
import type { PictureEvidence, PictureResult } from '../../shared/records/workingPicture.ts'
import { briefItem, briefResult, eventItem, taskItem, taskResult } from './evidenceItems.ts'
import { interleaveUnique } from './interleaveUnique.ts'

interface ReadRecords {
  /** A list for each part of the time, the latest first. */
  threads: PictureEvidence[][]
  events: CalendarEvent[][]
  snapshot: BriefingSnapshot | null
  open: TodayObligations['open']
}

const mostItems = 30
const mostBriefs = 5
const mostTasks = 10

/** As much as a model can take in; with `ids`, all of those. */
export function selectEvidence(
  { threads, events, snapshot, open }: ReadRecords,
  ids?: ReadonlySet<string>,
): { items: PictureEvidence[]; results: PictureResult[] } {
  const isWanted = (id: string) => !ids || ids.has(id)
  const merge = <Item>(lists: Item[][], idOf: (item: Item) => string) => {
    // Filtered before merging, so that unwanted entries do not use up the limit.
    const wanted = lists.map((list) => list.filter((item) => isWanted(idOf(item))))
    return interleaveUnique(wanted, ids?.size ?? mostItems, idOf)
  }
  // Unprepared meetings go before the cut and take none of the five places.
  const meetings = (snapshot?.meetings ?? [])
    .filter((meeting) => isPrepared(meeting) && isWanted(meeting.meetingId))
    .slice(0, ids?.size ?? mostBriefs)
  const tasks = open
    .filter(({ obligationId }) => isWanted(obligationId))
    .slice(0, ids?.size ?? mostTasks)
  // Items and results come from the same lists, so each result has its item. Without a snapshot
  // there are no meetings, and `briefResult` is not called.
  return {
    items: [
      ...merge(threads, ({ id }) => id),
      ...merge(events, ({ eventKey }) => eventKey).map(eventItem),
      ...meetings.map(briefItem),
      ...tasks.map(taskItem),
    ],
    results: [
      ...meetings.map((meeting) => briefResult(snapshot!, meeting)),
      ...tasks.map(taskResult),
    ],
  }
}

export function isPrepared({ preparation }: BriefingSnapshot['meetings'][number]) {
  return preparation?.status === 'ready'
}
