/*
 * Reads a calendar in stretches of days, one stretch at most in a turn, and turns the saved events
 * into capture evidence. A turn starts from the saved progress or a fresh one, scans, merges the
 * events by name and drops the cancelled ones. Only a finished stretch moves nextDate on; an
 * unfinished one keeps its date and its checkpoint for the next turn. The evidence is made from
 * the saved progress alone.
 */
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import {
  type CalendarEvent,
  calendarScanProgressSchema,
  localDateOfInstant,
} from '../../../shared/records/calendar.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import { shiftLocalDate } from '../../../shared/shiftLocalDate.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import type { CalendarCaptureProgress } from '../staging/sourceInventory.ts'
import type { Collection } from './Collection.ts'
import type { DiscoveredAccount } from './discoverSources.ts'
import { uncertain } from './SavedProgress.ts'

const daysOfTurn = 62

type Calendar = Extract<DiscoveredAccount, { resource: 'calendar' }>

/** Reads on in a calendar, as far as one turn gets. Every step is saved. */
export async function readCalendarEvents(
  collection: Collection,
  { account, sourceAccess: access }: Calendar,
  saved: CalendarCaptureProgress | undefined,
): Promise<{ progress: CalendarCaptureProgress; failure?: SourceFailure }> {
  const { needs, request, range, saved: store } = collection
  const timezone = needs.timezone()
  let progress: CalendarCaptureProgress = saved ?? {
    access,
    ...range,
    nextDate: localDateOfInstant(range.from, timezone),
    progress: null,
    events: [],
    complete: false,
    observedAt: null,
  }
  const from = progress.nextDate
  const end = shiftLocalDate(localDateOfInstant(range.through, timezone), 1)
  // The earlier date wins, by sorting as text, which relies on dates whose text order is their
  // order in time. With 100 days left, this turn takes 62 and the next one the other 38.
  const to = [shiftLocalDate(from, daysOfTurn), end].sort()[0]!
  // Replaces progress before storing it, so each save builds on the one before. Even a mere
  // checkpoint sets observedAt.
  const save = async (changes: Partial<CalendarCaptureProgress>) => {
    progress = { ...progress, ...changes, observedAt: collection.now }
    await store.saveInventory(progress)
  }

  const result = await collection.ask('read', (signal) =>
    needs.calendar.scan({
      account,
      timezone,
      signal,
      range: { from, to },
      runProfile: request.profile,
      execution: request.execution,
      ...(progress.progress && { checkpoint: progress.progress }),
      // Saves only the scan's own position. nextDate stays, so a turn that breaks off resumes
      // within the same stretch.
      onCheckpoint: (step) => save({ progress: calendarScanProgressSchema.parse(step) }),
    }),
  )
  // One event of another account rejects the whole result before any of it is merged.
  if (result.events.some(({ accountId }) => accountId !== account.accountId))
    throw uncertain('Calendar evidence has a different source identity.')
  // A newly read event replaces the saved one of the same name, so reading a stretch again makes
  // no duplicates.
  const events = new Map(progress.events.map((event) => [nameOf(event), event]))
  for (const event of result.events) events.set(nameOf(event), event)
  // A cancellation without a start removes every occurrence of the event in that calendar; one
  // with a start removes just that occurrence.
  const isCancelled = (event: CalendarEvent) =>
    result.cancelled.some(
      ({ providerEventId, calendarId, start }) =>
        providerEventId === event.providerEventId &&
        calendarId === event.calendarId &&
        (start === null || start === event.start),
    )
  const isDone = result.complete && !result.failure
  // The checkpoint belongs to this stretch and is dropped once the stretch is done. Until then the
  // newest one is kept, or the last saved if the scan gave none.
  await save({
    events: [...events.values()].filter((event) => !isCancelled(event)),
    nextDate: isDone ? to : from,
    progress: isDone ? null : (result.continuation?.checkpoint ?? progress.progress),
    complete: isDone && to >= end,
  })
  if (result.failure) return { progress, failure: result.failure }
  if (isDone || result.continuation) return { progress }
  // Neither done nor able to go on, and without a failure of its own: reported as one, so that the
  // caller does not take it for ordinary progress.
  return { progress, failure: { stage: 'scan', code: 'incomplete', count: 1 } }
}

/** Unlike its key, the same before and after it is known whose calendar it is. */
function nameOf({ calendarId, providerEventId, start }: CalendarEvent) {
  return JSON.stringify([calendarId, providerEventId, start])
}

export async function calendarEventEvidence(
  { access, observedAt, events }: CalendarCaptureProgress,
  { serializer }: Pick<Collection, 'serializer'>,
) {
  const evidence: CaptureEvidence[] = []
  // Still null if nothing has been saved yet, and then there is nothing to report.
  if (!observedAt) return evidence
  for (const event of events) {
    const content = JSON.stringify(event)
    await serializer.checkpoint(Buffer.byteLength(content))
    // An all-day event takes the time of the reading instead of its start.
    const occurredAt = event.allDay ? observedAt : event.start
    // The fingerprint covers the whole event, so a change to any of its fields gives a new one.
    evidence.push({
      access,
      observedAt,
      content,
      segments: [{ occurredAt, content }],
      evidence: {
        sourceId: event.eventKey,
        kind: 'calendar',
        occurredAt,
        quote: content.slice(0, 2000).trim(),
        label: event.title.trim().slice(0, 300).trim() || 'Calendar item',
        fingerprint: jsonDigest([access, event]),
        connectorId: access.connectorId,
        providerId: access.providerId,
        providerItemId: event.providerEventId,
        documentId: null,
        documentRevision: null,
      },
    })
  }
  return evidence
}
