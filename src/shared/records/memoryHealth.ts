import * as z from 'zod'
import { memoryKindSchema, memoryMutationSchema } from '../memory/memoryDocument.ts'
import { runProfileSchema } from './runProfiles.ts'
import {
  countSchema,
  hexDigestSchema,
  offsetDateTimeSchema,
  recordIdSchema,
  utcDateTimeSchema,
} from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const healthEvidenceClassSchema = z.enum([
  // A defect that the rule establishes.
  'certain',
  // A possible defect that needs a judgment.
  'candidate',
  // A gap in what the memory covers: worth filling, not wrong.
  'coverage',
])
export type HealthEvidenceClass = z.infer<typeof healthEvidenceClassSchema>

export const healthImpactSchema = z.enum(['critical', 'high', 'medium', 'low'])
export type HealthImpact = z.infer<typeof healthImpactSchema>

const healthFindingStateSchema = z.enum([
  'open',
  'investigating',
  'repairing',
  'resolved',
  'suppressed',
  'failed',
])
export type HealthFindingState = z.infer<typeof healthFindingStateSchema>

/** How a finding stands against the previous report. */
const healthFindingDeltaSchema = z.enum(['new', 'persisting', 'reopened', 'resolved'])
export type HealthFindingDelta = z.infer<typeof healthFindingDeltaSchema>

const healthFindingScopeSchema = z.enum(['active', 'archived', 'generated', 'system'])
export type HealthFindingScope = z.infer<typeof healthFindingScopeSchema>

const ruleIdSchema = z.string().min(1).max(160)
const pathSchema = z.string().min(1).max(1000)
const titleSchema = z.string().min(1).max(300)
const pointerSchema = z.string().max(500)
const excerptSchema = z.string().max(240)

const healthFindingSubjectSchema = z.object({
  /** Null for a system file of the workspace. */
  documentId: recordIdSchema.nullable(),
  path: pathSchema,
  revision: hexDigestSchema.nullable(),
  kind: memoryKindSchema.nullable(),
})
export type HealthFindingSubject = z.infer<typeof healthFindingSubjectSchema>

const healthFindingEvidenceSchema = z.object({
  kind: z.enum([
    'document',
    'frontmatter',
    'link',
    'date',
    'transaction',
    'index',
    'protocol',
    'claim-shape',
  ]),
  path: z.string().max(1000).nullable(),
  /** Where in the document. */
  pointer: pointerSchema,
  excerpt: excerptSchema,
  evidenceHash: hexDigestSchema,
})
export type HealthFindingEvidence = z.infer<typeof healthFindingEvidenceSchema>

export const healthFindingSchema = z.object({
  schemaVersion: z.literal(1),
  /** The same in every scan that finds it. */
  fingerprint: hexDigestSchema,
  ruleId: ruleIdSchema,
  ruleVersion: z.int().min(1),
  evidenceClass: healthEvidenceClassSchema,
  impact: healthImpactSchema,
  state: healthFindingStateSchema,
  delta: healthFindingDeltaSchema,
  scope: healthFindingScopeSchema,
  title: titleSchema,
  explanation: z.string().min(1).max(2000),
  subjects: z.array(healthFindingSubjectSchema).min(1).max(100),
  evidence: z.array(healthFindingEvidenceSchema).min(1).max(100),
  /** The fixed repair for it, if there is one. */
  fixId: z.string().max(160).nullable(),
  /** The AI may judge it. */
  adjudicatable: z.boolean(),
  firstSeenAt: offsetDateTimeSchema,
  lastSeenAt: offsetDateTimeSchema,
  resolvedAt: offsetDateTimeSchema.nullable(),
  resolution: z.string().max(2000).nullable(),
  /** How many references a grouped finding stands for. */
  referenceCount: z.int().min(1).optional(),
  /** The unresolved link target that it is about. */
  linkTarget: z.string().min(1).max(10_000).optional(),
  /** Identity of the group's current members. */
  groupRevision: hexDigestSchema.optional(),
})
export type HealthFinding = z.infer<typeof healthFindingSchema>

/** The memory changed since the current report, so that the next pass must scan again. */
export const healthInvalidationSchema = z.object({
  trigger: z.enum(['open', 'change']),
  sourceSnapshotHash: hexDigestSchema,
})
export type HealthInvalidation = z.infer<typeof healthInvalidationSchema>

const healthCountsSchema = z.object({
  certain: countSchema,
  candidate: countSchema,
  coverage: countSchema,
})
export type HealthCounts = z.infer<typeof healthCountsSchema>

const receiptIdsSchema = z.array(recordIdSchema).max(1000)

/** One scan. */
export const healthReportSchema = z.object({
  schemaVersion: z.literal(1),
  runId: recordIdSchema,
  ruleSetVersion: z.string().min(1),
  workspaceId: recordIdSchema,
  trigger: z.enum(['open', 'change', 'manual', 'agent', 'repair', 'routine']),
  status: z.enum(['running', 'completed', 'cancelled', 'superseded', 'failed']),
  scanMode: z.enum(['full', 'incremental']),
  /** Identity of every document and its revision at the time of the scan. */
  sourceSnapshotHash: hexDigestSchema,
  startedAt: offsetDateTimeSchema,
  completedAt: offsetDateTimeSchema.nullable(),
  /** Findings that are neither resolved nor suppressed. */
  counts: healthCountsSchema,
  deltaCounts: z.object({
    new: healthCountsSchema,
    persisting: healthCountsSchema,
    reopened: healthCountsSchema,
    resolved: healthCountsSchema,
  }),
  /** The rules changed since the previous report, so the two do not compare. */
  baselineReset: z.boolean(),
  scannedDocuments: countSchema,
  /** What an incremental scan covered. */
  changedPaths: z.array(z.string().max(1000)).max(500),
  repairReceiptIds: receiptIdsSchema,
  adjudication: z.object({ queued: countSchema, completed: countSchema, failed: countSchema }),
  message: z.string().max(2000),
})
export type HealthReport = z.infer<typeof healthReportSchema>

const adjudicationFailureCodeSchema = z.enum([
  'invalid-request',
  'authentication',
  'usage-exhausted',
  'policy-blocked',
  'provider',
  'network',
  'timeout',
  'cancelled',
  'budget-reached',
  'invalid-structured-output',
  'unverifiable-evidence',
  'stale-evidence',
  'unsafe-operation',
  'runtime-unavailable',
  'connector-unavailable',
])
export type AdjudicationFailureCode = z.infer<typeof adjudicationFailureCodeSchema>

const adjudicationFailureSchema = z.object({
  findingFingerprint: hexDigestSchema,
  code: adjudicationFailureCodeSchema,
  retryNotBefore: utcDateTimeSchema.optional(),
})
export type AdjudicationFailure = z.infer<typeof adjudicationFailureSchema>

/** One pass repairs, and judges, at most this many findings. */
const passLimit = 48
const judgedFingerprintsSchema = z.array(hexDigestSchema).max(passLimit)

/** What one maintenance pass did: repairs and judgments after a scan. */
export const healthMaintenanceResultSchema = z.object({
  report: healthReportSchema,
  repaired: countSchema,
  repairReceiptIds: receiptIdsSchema.default([]),
  /** The critical and high ones among the repaired. */
  highImpactRepaired: countSchema,
  repairFailed: countSchema,
  repairBlocked: z.boolean().optional(),
  deferred: z.boolean().optional(),
  /** It stopped at its time limit and will go on. */
  yielded: z.boolean().optional(),
  moreRepairs: z.boolean().optional(),
  repairFailuresRemaining: countSchema.nullable().default(null),
  adjudicated: countSchema,
  adjudicationFailed: countSchema,
  /** Candidates that still wait for a judgment. */
  remainingCandidates: countSchema,
  judgedHarmless: countSchema.optional(),
  /** Judged, and still unresolved. */
  needsReview: countSchema.optional(),
  failedAdjudicationFingerprints: judgedFingerprintsSchema.default([]),
  adjudicationFailures: z.array(adjudicationFailureSchema).max(passLimit).optional(),
  completedAdjudicationFingerprints: judgedFingerprintsSchema.optional(),
  adjudicationFailureCode: adjudicationFailureCodeSchema.nullable().default(null),
  effectiveAdjudicationProfile: runProfileSchema.nullable().default(null),
  adjudicationFallbackReason: z.string().max(500).nullable().default(null),
})
export type HealthMaintenanceResult = z.infer<typeof healthMaintenanceResultSchema>

/** What a failed repair left behind. */
export const repairFailureEffectSchema = z.enum(['none', 'verified-rollback', 'uncertain'])
export type RepairFailureEffect = z.infer<typeof repairFailureEffectSchema>

/** One repair: written once, never rewritten. */
export const repairReceiptSchema = z.object({
  schemaVersion: z.literal(1),
  receiptId: recordIdSchema,
  findingFingerprint: hexDigestSchema,
  /** By which the user is told what was wrong: the finding itself is gone after its repair. */
  ruleId: ruleIdSchema.optional(),
  /** Tells a repeated attempt from a new one. */
  attemptKey: hexDigestSchema.optional(),
  /** The standing authority under which it ran. */
  policyVersion: recordIdSchema,
  status: z.enum(['succeeded', 'failed', 'rolled-back']),
  failureEffect: repairFailureEffectSchema.optional(),
  mutations: z.array(memoryMutationSchema).max(10_000),
  undoTokens: z.array(recordIdSchema).max(10_000),
  /** A scan after the repair found the finding gone. */
  postconditionPassed: z.boolean(),
  occurredAt: offsetDateTimeSchema,
  message: z.string().max(2000),
})
export type RepairReceipt = z.infer<typeof repairReceiptSchema>

export const repairReceiptSummarySchema = repairReceiptSchema
  .pick({
    receiptId: true,
    findingFingerprint: true,
    ruleId: true,
    status: true,
    occurredAt: true,
  })
  .extend({
    mutationCount: countSchema,
    /** A document that it changed, by which the user knows it again. */
    path: z.string().nullable(),
    /** The documents that it put into the trash. */
    trashedPaths: z.array(z.string()),
    /** Why it was not made, or not taken back as a whole. */
    reason: z.string().nullable(),
    canUndo: z.boolean(),
  })
export type RepairReceiptSummary = z.infer<typeof repairReceiptSummarySchema>

const chosenPathSchema = z.string().min(1).max(2000)

/** The user's answer to an ambiguous finding. */
export const healthResolutionChoiceSchema = z.object({
  fingerprint: hexDigestSchema,
  action: z.enum(['resolve-identity', 'choose-link-target', 'combine-copies']),
  /** The chosen document. */
  targetPath: chosenPathSchema,
  /** The documents as the user saw them. */
  subjects: z
    .array(z.object({ path: chosenPathSchema, revision: hexDigestSchema }))
    .min(1)
    .max(100),
})
export type HealthResolutionChoice = z.infer<typeof healthResolutionChoiceSchema>

/** A rule that the user does not want applied to a document. */
export const healthExceptionSchema = z.object({
  schemaVersion: z.literal(1),
  exceptionId: recordIdSchema,
  ruleId: ruleIdSchema,
  /** Null: every finding of the rule in that document. */
  findingFingerprint: hexDigestSchema.nullable(),
  subjectPath: pathSchema,
  target: z.string().max(1000).nullable(),
  reason: trimmedText(1000, 3),
  createdBy: z.literal('user'),
  createdAt: offsetDateTimeSchema,
  /** Null: it never expires. */
  expiresAt: offsetDateTimeSchema.nullable(),
})
export type HealthException = z.infer<typeof healthExceptionSchema>

/** Empty lists and texts do not filter. */
export const healthQuerySchema = z.object({
  focus: z.enum(['priority', 'active', 'generated', 'all']).optional(),
  evidenceClasses: z.array(healthEvidenceClassSchema).max(3).default([]),
  impacts: z.array(healthImpactSchema).max(4).default([]),
  states: z.array(healthFindingStateSchema).max(6).default([]),
  deltas: z.array(healthFindingDeltaSchema).max(4).default([]),
  ruleIds: z.array(ruleIdSchema).max(100).default([]),
  scopes: z.array(healthFindingScopeSchema).max(4).default([]),
  /** The kind of a finding's first subject. */
  kinds: z.array(memoryKindSchema).max(6).default([]),
  text: z.string().max(500).default(''),
  cursor: z.string().max(1000).nullable().default(null),
  limit: z.int().min(1).max(100).default(50),
})
export type HealthQuery = z.infer<typeof healthQuerySchema>

export const healthQueryPageSchema = z.object({
  items: z.array(healthFindingSchema).max(100),
  nextCursor: z.string().nullable(),
  /** Of the current report. */
  counts: healthCountsSchema,
  /** Certain findings still to settle, by focus. */
  triage: z
    .object({ priority: countSchema, active: countSchema, generated: countSchema })
    .optional(),
  /** Findings by what they wait for. */
  review: z
    .object({
      awaitingAI: countSchema,
      unresolved: countSchema,
      needsAttention: countSchema,
      coverage: countSchema,
      cleared: countSchema,
    })
    .optional(),
})
export type HealthQueryPage = z.infer<typeof healthQueryPageSchema>

/** An advisory on a memory write by the agent. */
export const assertionFindingSchema = z.object({
  schemaVersion: z.literal(1),
  findingId: recordIdSchema,
  severity: z.enum(['stop', 'check']),
  ruleId: ruleIdSchema,
  pointer: pointerSchema,
  excerpt: excerptSchema,
  runId: recordIdSchema,
  toolName: z.string().min(1).max(160),
  /** The document written. */
  targetKey: pathSchema,
  disposition: z.enum(['revision-requested', 'withheld', 'recorded']),
  occurredAt: offsetDateTimeSchema,
})
export type AssertionFinding = z.infer<typeof assertionFindingSchema>

/** Tells the window how far a scan has come. */
export const healthScanProgressSchema = z.object({
  runId: recordIdSchema,
  phase: z.enum([
    'preparing',
    'scanning',
    'persisting',
    'repairing',
    'adjudicating',
    'completed',
    'cancelled',
    'failed',
  ]),
  completed: countSchema,
  total: countSchema,
  message: z.string().max(500),
})
export type HealthScanProgress = z.infer<typeof healthScanProgressSchema>

/** One line of the activity log. */
export const healthActivityEventSchema = z.object({
  eventId: recordIdSchema,
  type: z.enum([
    'scan',
    'adjudication',
    'repair',
    'rollback',
    'exception',
    'export',
    'assertion-block',
    'assertion-check',
  ]),
  outcome: z.enum(['completed', 'failed', 'cancelled', 'recorded']),
  title: titleSchema,
  detail: z.string().min(1).max(2000),
  occurredAt: offsetDateTimeSchema,
  runId: recordIdSchema.nullable(),
  findingFingerprint: hexDigestSchema.nullable(),
})
export type HealthActivityEvent = z.infer<typeof healthActivityEventSchema>
