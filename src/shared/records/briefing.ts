import * as z from 'zod'
import { routineStateSchema } from './routines.ts'
import {
  calendarDateSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

/** The longest texts of a calendar event, and its most attendees. */
export const CalendarEventLimits = {
  title: 500,
  description: 60_000,
  location: 1000,
  attendee: 320,
  attendees: 200,
} as const

const briefingProfileSchema = z.enum(['operational', 'strategic'])
export type BriefingProfile = z.infer<typeof briefingProfileSchema>

const briefingEvidenceKindSchema = z.enum([
  'calendar',
  'mail',
  'memory',
  'meeting-note',
  'transcript',
  /** A task. */
  'obligation',
  /** A public web page. */
  'public',
])
export type BriefingEvidenceKind = z.infer<typeof briefingEvidenceKindSchema>

/** One excerpt that a brief cites. */
export const briefingEvidenceSchema = z.object({
  evidenceId: recordIdSchema,
  kind: briefingEvidenceKindSchema,
  label: trimmedText(240),
  /** When the source was written, sent or observed. */
  timestamp: offsetDateTimeSchema,
  excerpt: trimmedText(2000),
  /** Digest of the reference and the excerpt: an altered item no longer matches it. */
  fingerprint: hexDigestSchema,
  /** Finds the source again, so that the excerpt can be verified. */
  opaqueReference: trimmedText(1000),
  url: z
    .url({ protocol: /^https$/ })
    .nullable()
    .default(null),
})
export type BriefingEvidence = z.infer<typeof briefingEvidenceSchema>

const attendeesSchema = z
  .array(trimmedText(CalendarEventLimits.attendee))
  .max(2 * CalendarEventLimits.attendees)

/** Public research about one set of attendees, for later meetings with the same people. */
export const attendeeResearchCacheSchema = z.object({
  schemaVersion: z.literal(1),
  cacheKey: hexDigestSchema,
  attendeeKeys: attendeesSchema.min(1),
  refreshedAt: offsetDateTimeSchema,
  expiresAt: offsetDateTimeSchema,
  evidence: z
    .array(briefingEvidenceSchema)
    .max(100)
    .refine(
      (evidence) => evidence.every(({ kind }) => kind === 'public'),
      'Attendee research cache may contain only public evidence',
    ),
})
export type AttendeeResearchCache = z.infer<typeof attendeeResearchCacheSchema>

const communicationRevisionSchema = z.string().min(1).optional()

/** Lets a brief be used again while its inputs stay the same. */
const briefingMeetingPreparationSchema = z.object({
  /** Of the meeting and its evidence, without mail and public pages. */
  inputFingerprint: hexDigestSchema,
  /** Of the date, time zone, profile, accounts and tools of the run. */
  scopeFingerprint: hexDigestSchema,
  communicationRevision: communicationRevisionSchema,
  preparedAt: offsetDateTimeSchema,
  checkedAt: offsetDateTimeSchema,
  status: z.enum(['ready', 'retry']),
  retryStage: z.enum(['freshness', 'research']).optional(),
  /** The text is usable although the status is `retry`. */
  contentReady: z.boolean().optional(),
})
export type BriefingMeetingPreparation = z.infer<typeof briefingMeetingPreparationSchema>

export const briefingMeetingSchema = z.object({
  meetingId: recordIdSchema,
  providerEventId: trimmedText(1000),
  calendarSource: z
    .object({ accountId: recordIdSchema, calendarId: z.string().min(1).max(1000) })
    .optional(),
  startsAt: offsetDateTimeSchema,
  endsAt: offsetDateTimeSchema,
  title: trimmedText(CalendarEventLimits.title),
  location: trimmedText(CalendarEventLimits.location, 0).nullable(),
  attendees: attendeesSchema,
  /** How those are called who are listed by their address. */
  attendeeNames: z.record(z.string(), z.string().max(CalendarEventLimits.attendee)).optional(),
  summary: trimmedText(2000),
  briefMarkdown: trimmedText(24_000),
  evidenceIds: z.array(recordIdSchema).min(1).max(100),
  preparation: briefingMeetingPreparationSchema.optional(),
})
export type BriefingMeeting = z.infer<typeof briefingMeetingSchema>

const briefingCoverageSchema = z.object({
  accountScope: z.enum(['primary', 'all-authorized']),
  sourceKinds: z.array(briefingEvidenceKindSchema).max(7),
  /** Sentences for the user: which sources were unreadable, or why the coverage is partial. */
  missingSources: z.array(trimmedText(160)).max(20),
  publicResearchAttempted: z.boolean(),
  publicResearchAvailable: z.boolean(),
})
export type BriefingCoverage = z.infer<typeof briefingCoverageSchema>

/**
 * The saved briefing of one local date.
 * `revision` is a digest of the other fields in this order: moving one changes every revision.
 */
export const briefingSnapshotSchema = z
  .object({
    schemaVersion: z.literal(1),
    snapshotId: recordIdSchema,
    localDate: calendarDateSchema,
    timezone: trimmedText(120),
    profile: briefingProfileSchema,
    generatedAt: offsetDateTimeSchema,
    checkedAt: offsetDateTimeSchema.optional(),
    /** The sources were read up to this time. */
    sourceCutoff: offsetDateTimeSchema,
    calendarCoverageComplete: z.boolean().optional(),
    status: z.enum(['completed', 'partial']),
    revision: hexDigestSchema,
    meetings: z.array(briefingMeetingSchema).max(50),
    coverage: briefingCoverageSchema,
    evidence: z.array(briefingEvidenceSchema).max(500),
  })
  .superRefine(({ meetings, evidence }, context) => {
    const known = new Set(evidence.map(({ evidenceId }) => evidenceId))
    for (const id of meetings.flatMap(({ evidenceIds }) => evidenceIds)) {
      if (known.has(id)) continue
      context.addIssue({
        code: 'custom',
        path: ['evidence'],
        message: `Unknown briefing evidence: ${id}`,
      })
    }
  })
export type BriefingSnapshot = z.infer<typeof briefingSnapshotSchema>

/** The briefing of one local date, as the window shows it. */
export const briefingDaySchema = z.object({
  localDate: calendarDateSchema,
  snapshot: briefingSnapshotSchema.nullable(),
  freshness: z.enum(['current', 'stale', 'missing']),
  latestRoutineState: routineStateSchema.nullable(),
  latestRoutineOccurrenceId: recordIdSchema.nullable(),
  canRefresh: z.boolean(),
  readOnly: z.boolean(),
  /** Shown in place of a missing briefing. */
  message: trimmedText(500, 0).nullable(),
})
export type BriefingDay = z.infer<typeof briefingDaySchema>

export const briefingChangeSchema = z.object({
  localDates: z.array(calendarDateSchema).min(1).max(7),
  occurrenceId: recordIdSchema,
})
export type BriefingChange = z.infer<typeof briefingChangeSchema>

/** The stages in which a briefing is made, in their order. */
export const briefingStageSchema = z.enum([
  /** Chooses the external meetings of the date. */
  'selection',
  /** Reads a calendar account when no verified read is at hand. */
  'calendar',
  /** Looks for news about the meetings in recent mail. */
  'freshness',
  /** Looks for public facts about the meetings and their attendees. */
  'research',
  /** Corrects a stage's unusable output, without tools. */
  'repair',
])
export type BriefingStage = z.infer<typeof briefingStageSchema>

/** What one model run of each stage may spend. */
export const BriefingStageBudgets = {
  selection: { maxTurns: 6, timeoutMs: 90_000 },
  calendar: { maxTurns: 12, timeoutMs: 120_000 },
  freshness: { maxTurns: 12, timeoutMs: 120_000 },
  research: { maxTurns: 32, timeoutMs: 300_000 },
  repair: { maxTurns: 4, timeoutMs: 180_000 },
} as const satisfies Record<BriefingStage, { maxTurns: number; timeoutMs: number }>

/** How far freshness and calendar runs may go past their time limit. */
export const BriefingPassLimits = {
  /** The longest that such a run may last in all. */
  hardMs: 300_000,
  /** A run counts as making progress while its last progress is younger than this. */
  progressIdleMs: 60_000,
  /** The deadline of one freshness pass over all its mail batches. */
  passMs: 600_000,
} as const

export const BriefingResearchLimits = {
  /** From the start of a research run until it must finish with what it has. */
  researchMs: 210_000,
  /** The longest that a research or repair run may finish its answer past its time limit. */
  completionGraceMs: 60_000,
  /** Past its time limit, a run goes on only while its answer grows within this time. */
  responseIdleMs: 15_000,
} as const

/** How a tool call after the end of the research window is refused and recorded. */
export const ResearchWindowRefusal = {
  rule: 'briefing-finalization',
  policyVersion: 'briefing-timing-v1',
  /** What the model receives in place of the tool's result. */
  reason:
    'The research window has ended. Do not make more tool calls. Finish the requested JSON briefing now using evidence already received. Describe any unverified or unfinished research in partialReason; do not claim complete coverage or invent missing facts.',
} as const

/** One exact text that a stage read. */
const briefingSourceSchema = z.object({
  opaqueReference: z.string().max(1200),
  text: z.string().max(48_000),
})
export type BriefingSource = z.infer<typeof briefingSourceSchema>

/** The receipt of a completed freshness stage. */
export const briefingFreshnessResultSchema = z.object({
  complete: z.literal(true),
  checkedAccountIds: z.array(recordIdSchema).min(1).max(20),
  changedMeetingIds: z.array(recordIdSchema).max(3),
})
export type BriefingFreshnessResult = z.infer<typeof briefingFreshnessResultSchema>

/** The receipt of a completed selection stage. */
const briefingDiscoverySchema = z.object({
  calendarReadObserved: z.literal(true),
  completedMeetingIds: z.array(recordIdSchema).max(1000),
  meetings: z
    .array(
      briefingMeetingSchema.pick({
        meetingId: true,
        providerEventId: true,
        calendarSource: true,
        startsAt: true,
        endsAt: true,
        title: true,
        location: true,
        attendees: true,
        attendeeNames: true,
        evidenceIds: true,
      }),
    )
    .max(1000),
  evidence: z.array(briefingEvidenceSchema).max(5000),
  sources: z.array(briefingSourceSchema).max(200),
})
export type BriefingDiscovery = z.infer<typeof briefingDiscoverySchema>

/** The saved progress of one stage of one date, from which interrupted work resumes. */
export const briefingStageCheckpointSchema = z
  .object({
    researchLimited: z.boolean().optional(),
    /** A repair saw only selected excerpts of its sources. */
    contextLimited: z.boolean().optional(),
    output: z.record(z.string(), z.json()).optional(),
    key: hexDigestSchema,
    localDate: calendarDateSchema,
    updatedAt: offsetDateTimeSchema,
    sourceCheckedAt: offsetDateTimeSchema,
    stage: briefingStageSchema,
    phase: z.enum(['resume', 'repair', 'plan', 'complete']),
    freshnessThrough: offsetDateTimeSchema.optional(),
    freshnessResult: briefingFreshnessResultSchema.optional(),
    discovery: briefingDiscoverySchema.optional(),
    sourceRunId: recordIdSchema,
    /** With it the work goes on. */
    prompt: z.string().max(256_000),
    assistantText: z.string().max(24_000),
    communicationRevision: communicationRevisionSchema,
    sources: z.array(briefingSourceSchema).max(100),
    calendarReadObserved: z.boolean(),
    mailReadConnectorIds: z.array(z.string().max(200)).max(20),
  })
  .refine(({ phase, stage, freshnessThrough, freshnessResult, discovery }) => {
    if (phase === 'plan') return stage === 'freshness' && freshnessThrough !== undefined
    if (phase !== 'complete') return true
    return stage === 'freshness'
      ? freshnessResult !== undefined
      : stage === 'selection' && discovery !== undefined
  }, 'A completed stage requires its typed discovery or freshness receipt')
export type BriefingStageCheckpoint = z.infer<typeof briefingStageCheckpointSchema>

type MeetingPosition = Pick<BriefingMeeting, 'startsAt' | 'endsAt' | 'meetingId'>

function compareBriefingMeetings(a: MeetingPosition, b: MeetingPosition) {
  return (
    compareTimes(a.startsAt, b.startsAt) ||
    compareTimes(a.endsAt, b.endsAt) ||
    a.meetingId.localeCompare(b.meetingId)
  )
}

export function sortBriefingMeetings<Meeting extends MeetingPosition>(
  meetings: readonly Meeting[],
) {
  return meetings.toSorted(compareBriefingMeetings)
}

/** Whether a research run must answer now with the evidence it has. */
export function researchWindowEnded(
  execution: { stage: BriefingStage; researchDeadlineAt?: number } | undefined,
  now = Date.now(),
) {
  return (
    execution?.stage === 'research' &&
    execution.researchDeadlineAt !== undefined &&
    now >= execution.researchDeadlineAt
  )
}

function compareTimes(a: string, b: string) {
  const difference = Date.parse(a) - Date.parse(b)
  return Number.isNaN(difference) ? a.localeCompare(b) : difference
}
