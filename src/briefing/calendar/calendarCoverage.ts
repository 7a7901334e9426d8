import { Temporal } from 'temporal-polyfill'
import * as z from 'zod'
import { compareTexts } from '../../shared/compareTexts.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type CalendarEvent,
  type CalendarRange,
  overlapsRange,
} from '../../shared/records/calendar.ts'
import { targetOutcomeSchema } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { hexDigestSchema, recordIdSchema } from '../../shared/records/scalars.ts'
import { accountTargetRange } from '../../shared/routines/calendarTargets.ts'

const mostAccounts = 1000

/** How far the calendars of one date have been read. */
export const briefingCalendarCoverageSchema = z
  .object({
    /** Of the accounts, their identities, the time zone and the AI. */
    scope: hexDigestSchema,
    /** The accounts that are still to be read. */
    pendingTargetIds: z
      .array(recordIdSchema)
      .max(mostAccounts)
      .refine((ids) => new Set(ids).size === ids.length, 'Pending sources must be unique'),
    outcomes: z
      .array(targetOutcomeSchema)
      .max(mostAccounts)
      .refine(
        (outcomes) => new Set(outcomes.map(({ targetId }) => targetId)).size === outcomes.length,
        'Source outcomes must be unique',
      ),
    /** What proves each completed account. */
    outputRevisions: z
      .record(recordIdSchema, hexDigestSchema)
      .refine(
        (revisions) => Object.keys(revisions).length <= mostAccounts,
        'Source proof count exceeds its bound',
      ),
    /** Every calendar is current. */
    complete: z.boolean(),
  })
  .refine(
    ({ pendingTargetIds, outcomes }) =>
      !outcomes.some(({ targetId }) => pendingTargetIds.includes(targetId)),
    'Pending sources cannot already be settled',
  )
  .refine(
    ({ complete, pendingTargetIds, outcomes }) =>
      !complete ||
      (pendingTargetIds.length === 0 && outcomes.every(({ outcome }) => outcome === 'completed')),
    'Complete coverage cannot contain unfinished sources',
  )
export type BriefingCalendarCoverage = z.infer<typeof briefingCalendarCoverageSchema>

export function dayRange(localDate: string): CalendarRange {
  const next = Temporal.PlainDate.from(localDate).add({ days: 1 })
  return { from: localDate, to: next.toString() }
}

/** The date and the calendar account for which a target stands; null for any other target. */
export function parseCalendarAccountTarget(targetId: string) {
  const [from, to] = accountTargetRange(targetId) ?? []
  // A date that doesn't exist has no next day.
  const day = from && z.iso.date().safeParse(from).success ? dayRange(from) : undefined
  return day && day.to === to ? { ...day, accountKey: targetId.slice(-64) } : null
}

/** The date that a target of the routine is about: a whole day, or one calendar of it. */
export function dateOfTarget(targetId: string) {
  return parseCalendarAccountTarget(targetId)?.from ?? targetId
}

interface CalendarEvidence {
  accountId: string
  identityKey: string
  observedAt: string
  range: CalendarRange
  timezone: string
  runProfile: RunProfile
  /** All that is known of this account. */
  events: readonly CalendarEvent[]
}

/** Changes with every meeting that one calendar has on the day, and with each new look at it. */
export function calendarEvidenceRevision(evidence: CalendarEvidence) {
  const { accountId, identityKey, observedAt, range, timezone, runProfile, events } = evidence
  const ofDay = events
    .filter(overlapsRange(range, timezone))
    .map((event) => ({ ...event, accountId }))
    .sort((one, other) => compareTexts(one.eventKey, other.eventKey))
  return sha256Hex(
    JSON.stringify([accountId, identityKey, observedAt, range, timezone, runProfile, ofDay]),
  )
}
