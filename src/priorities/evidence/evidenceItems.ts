/*
 * Brings calendar events, meeting briefs and open tasks into the one shape that priorities can
 * cite. Briefs and tasks also become results, which the collector can later check against their
 * origin by id and revision.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BriefingSnapshot } from '../../shared/records/briefing.ts'
import type { CalendarEvent } from '../../shared/records/calendar.ts'
import type { TodayObligations } from '../../shared/records/tasks.ts'
import type { PictureEvidence, PictureResult } from '../../shared/records/workingPicture.ts'

const longestText = 4000
const longestTitle = 500

export function cutText(item: PictureEvidence): PictureEvidence {
  // The revision is left alone, so it still stands for the uncut source.
  return { ...item, text: item.text.slice(0, longestText) }
}

export function eventItem(event: CalendarEvent): PictureEvidence {
  // Without a fingerprint the whole event is hashed before the cut, so a change beyond the first
  // 4000 characters still gives another revision.
  const { eventKey, accountId, contextFingerprint, title, start, end, attendees, location } = event
  return cutText({
    id: eventKey,
    sourceId: accountId,
    kind: 'meeting',
    title: title.slice(0, longestTitle),
    text: JSON.stringify({ title, start, end, attendees, location }),
    revision: contextFingerprint ?? sha256Hex(JSON.stringify(event)),
  })
}

export function briefItem({
  meetingId: id,
  title,
  startsAt,
  summary,
}: BriefingSnapshot['meetings'][number]): PictureEvidence {
  const text = `${startsAt}\n${summary}`
  // Each look at the day's mail makes another briefing, also when this meeting's brief stays the same.
  const revision = sha256Hex(JSON.stringify([title, text]))
  return { id, sourceId: id, kind: 'meeting', title, text, revision }
}

export function briefResult(
  { localDate, revision }: BriefingSnapshot,
  { meetingId: id, title }: BriefingSnapshot['meetings'][number],
): PictureResult {
  // Carries the revision of the whole briefing, because `validateResult` compares it with the
  // day's snapshot. The hash from `briefItem` serves the evidence only.
  return { kind: 'briefing', id, localDate, revision, title }
}

export function taskItem(task: TodayObligations['open'][number]): PictureEvidence {
  const { obligationId: id, text: title, direction, due, sources, revision } = task
  // The cut may fall inside the JSON, so the text is not sure to parse.
  return cutText({
    id,
    sourceId: id,
    kind: 'commitment',
    revision,
    title: title.slice(0, longestTitle),
    text: JSON.stringify({ title, direction, due, sources }),
  })
}

export function taskResult({
  obligationId: id,
  text,
  revision,
}: TodayObligations['open'][number]): PictureResult {
  const title = text.slice(0, longestTitle)
  return { kind: 'commitment', id, revision, title, candidate: false }
}
