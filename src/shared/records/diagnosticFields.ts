import * as z from 'zod'
import {
  sourceFailureCodeSchema,
  sourceFailureIssueSchema,
  sourceProviderCodeSchema,
} from '../errors/sourceFailure.ts'
import { briefingStageSchema } from './briefing.ts'
import { localToolNameSchema } from './localTools.ts'
import {
  interruptionReasonSchema,
  routineIssueCodeSchema,
  routineProblemActionSchema,
  routineProblemCodeSchema,
  setupPhaseSchema,
} from './routineProgress.ts'
import { routineIdSchema } from './routines.ts'
import { usageStageSchema } from './runProfiles.ts'
import { countSchema } from './scalars.ts'
import { setupJobKindSchema } from './setupJourney.ts'

/** The fields of a captured task in which the model's output can be invalid. */
export const captureFieldSchema = z.enum([
  'text',
  'scope',
  'direction',
  'counterparty',
  'project',
  'committedAt',
  'due',
  'sources',
  'quote',
  'sourceOccurredAt',
  'sourceLabel',
  'providerItemId',
  'todayParticipants',
  'other',
])

/**
 * The only details that an event may carry. None is free text, so that nothing of the user's can
 * slip into a log that is later sent to somebody.
 */
export const diagnosticFieldsSchema = z
  .strictObject({
    outcome: z.enum([
      'started',
      'completed',
      'failed',
      'cancelled',
      'partial',
      'blocked',
      'queued',
      'retrying',
      'stopped',
      'ready',
      'timeout',
    ]),
    stage: z.enum([
      'startup',
      'discovery',
      'authentication',
      'read',
      'scan',
      'classification',
      'runtime',
      'storage',
      'shutdown',
      'transport',
    ]),
    durationMs: z.number().min(0),
    /** How many items the event is about. */
    count: countSchema,
    attempt: countSchema,
    queueDepth: countSchema,
    exitCode: z.int(),
    httpStatus: z.int().min(100).max(599),
    /** Whether what the event is about can be used, or was switched on. */
    available: z.boolean(),
    readEnabled: z.boolean(),
    writeEnabled: z.boolean(),
    retryable: z.boolean(),
    automaticRetry: z.boolean(),
    resource: z.enum(['mail', 'calendar', 'files', 'browser', 'identity', 'other']),

    failureCode: sourceFailureCodeSchema,
    failureIssue: sourceFailureIssueSchema,
    providerCode: sourceProviderCodeSchema,

    /** Of the account or the AI runtime. */
    provider: z.enum(['claude', 'google', 'microsoft']),
    runtimeVersion: z
      .string()
      .max(40)
      .regex(/^\d+\.\d+\.\d+$/),
    localTool: localToolNameSchema,

    usageStage: usageStageSchema,
    usageProvider: z.enum(['anthropic', 'openai']),
    usageCoverage: z.enum(['complete', 'partial', 'unavailable']),
    usageScope: z.enum(['query', 'main-loop', 'thread-delta']),
    inputTokens: countSchema,
    outputTokens: countSchema,
    cachedInputTokens: countSchema,
    cacheWriteInputTokens: countSchema,
    reasoningTokens: countSchema,

    /** The tools and sources that a run asked for, found and called. */
    initToolSearchAvailable: z.boolean(),
    requestedTools: countSchema,
    discoveredTools: countSchema,
    searchAttempts: countSchema,
    searchFailures: countSchema,
    sourceAttempts: countSchema,
    sourceSucceeded: countSchema,
    sourceFailures: countSchema,
    sourceDenied: countSchema,

    routineId: routineIdSchema,
    routineStage: z.enum([
      'discovery',
      'read',
      'capture',
      'health',
      'review',
      'classification',
      'repair',
      'runtime',
    ]),
    interruptionReason: interruptionReasonSchema,
    problemCode: routineProblemCodeSchema,
    issueCode: routineIssueCodeSchema,
    recoveryAction: routineProblemActionSchema,
    completedTargets: countSchema,
    failedTargets: countSchema,
    briefingStage: briefingStageSchema,

    calendarScanReason: z.enum([
      'complete',
      'runtime-failed',
      'runtime-incomplete',
      'unrecognized-output',
      'invalid-events',
      'pagination',
      'confirmation-missing',
      'provider-incomplete',
      'uncovered-dates',
      'slice-budget',
    ]),
    unresolvedEvents: countSchema,
    remainingSlices: countSchema,
    continuationAvailable: z.boolean(),

    /** Where and in what the task capture's output was invalid. */
    validationPhase: z.enum(['result', 'repair', 'candidate']),
    validationField: captureFieldSchema,

    /** The slow step that is still pending. */
    storageOperation: z.enum([
      'policy-read',
      'candidate-scan',
      'decision-read',
      'writer-claims',
      'recovery-verification',
    ]),

    setupPhase: setupPhaseSchema,
    setupJob: setupJobKindSchema,

    /** What the desktop's accessibility support has switched on. */
    inlineTextBoxes: z.boolean(),
    labelImages: z.boolean(),
  })
  .partial()
export type DiagnosticFields = z.infer<typeof diagnosticFieldsSchema>
