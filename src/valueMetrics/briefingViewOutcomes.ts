/*
 * Turns a viewed briefing into outcomes, one for the day and one for each distinct meeting, along
 * with a reconciliation that lists the meetings still held. The store uses that list to take back
 * credit for meetings that an earlier revision had. The daily outcome is not on the list, so a
 * newer revision leaves it alone.
 */
import { localDateContext } from '../shared/localDateContext.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type { BriefingMeeting, BriefingSnapshot } from '../shared/records/briefing.ts'
import type { ValueOutcome, ValueReconciliation } from '../shared/records/valueMetrics.ts'
import { timeReturnedId } from './timeReturned.ts'
import { valueOutcome } from './valueOutcome.ts'

const sourceFeature = 'briefings.daily'
const shortestMs = 20 * 60_000

/** What the user has got by looking at a briefing. A newer one takes back what it no longer holds. */
export function briefingViewOutcomes(
  { localDate, revision, timezone, meetings }: BriefingSnapshot,
  viewedAt: Date,
  today = localDateContext(viewedAt, timezone).localDate,
): { outcomes: ValueOutcome[]; reconciliations: ValueReconciliation[] } {
  const occurredAt = viewedAt.toISOString()
  // One meeting may stand in several calendars.
  const byKey = new Map<string, ValueOutcome>()
  for (const meeting of meetings) {
    const outcome = meetingOutcome(meeting, localDate, occurredAt)
    if (!byKey.has(outcome.deduplicationKey)) byKey.set(outcome.deduplicationKey, outcome)
  }
  const viewed = [...byKey.values()]
  const kind = 'briefing.daily.viewed'
  const daily = valueOutcome({
    kind,
    sourceFeature,
    occurredAt,
    deduplicationParts: [kind, localDate],
    facts: { localDate },
  })
  // The scope is the day, shared by its revisions; the reconciliation key adds the revision, so
  // viewing the same one again corrects nothing twice.
  const reconciliation = {
    scopeKey: sha256Hex(['briefing.meeting.scope', localDate].join('\n')),
    reconciliationKey: sha256Hex(
      ['briefing.meeting.reconciliation', localDate, revision].join('\n'),
    ),
    metricId: timeReturnedId,
    activeOutcomes: viewed.map((outcome) => ({
      activityId: outcome.kind,
      outcomeDeduplicationKey: outcome.deduplicationKey,
    })),
    occurredAt,
  }
  // A briefing for another day earns no daily credit, but its meetings still count.
  return {
    outcomes: localDate === today ? [daily, ...viewed] : viewed,
    reconciliations: [reconciliation],
  }
}

function meetingOutcome(
  { providerEventId, startsAt, endsAt }: BriefingMeeting,
  localDate: string,
  occurredAt: string,
) {
  const start = new Date(startsAt)
  // An end before the start gives a length of 0, which counts as short.
  const lengthMs = Math.max(0, new Date(endsAt).getTime() - start.getTime())
  const short = lengthMs < shortestMs
  // The key leaves out length and kind, so a meeting that grows from 19 to 40 minutes stays one
  // outcome but moves to the other rate.
  return valueOutcome({
    kind: short ? 'briefing.meeting.short-viewed' : 'briefing.meeting.standard-viewed',
    sourceFeature,
    occurredAt,
    deduplicationParts: ['briefing.meeting.viewed', providerEventId, start.toISOString()],
    facts: { localDate, durationMinutes: Math.floor(lengthMs / 60_000), short },
  })
}
