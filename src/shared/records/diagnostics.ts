import * as z from 'zod'
import { productErrorCodeSchema } from '../errors/ProductError.ts'
import { sourceFailureCodeSchema, sourceProviderCodeSchema } from '../errors/sourceFailure.ts'
import {
  diagnosticComponentSchema,
  diagnosticEventSchema,
  diagnosticLevelSchema,
} from './diagnosticEvents.ts'
import { diagnosticFieldsSchema } from './diagnosticFields.ts'
import { countSchema, hexDigestSchema, utcDateTimeSchema } from './scalars.ts'

export const DiagnosticLimits = {
  /** Older records are pruned. */
  retentionMs: 604_800_000,
  /** All segments together, and the size at which a new one is started. */
  totalBytes: 10_485_760,
  segmentBytes: 2_097_152,
  /** One record's line with its line feed. */
  recordBytes: 8192,
  /** What waits to be written. */
  queueRecords: 1000,
  queueBytes: 1_048_576,
  flushMs: 250,
  /** This many waiting records are written at once. */
  flushRecords: 100,
  exportBytes: 5_242_880,
  /** How long detailed logging stays on, and how long a prepared export is kept. */
  debugMs: 1_800_000,
  previewMs: 600_000,
} as const

/** The kind of process in which an event happened. */
const diagnosticOriginSchema = z.enum([
  'main',
  'renderer',
  'agent',
  'health',
  'import',
  'documents',
  'routines',
])
export type DiagnosticOrigin = z.infer<typeof diagnosticOriginSchema>

/** What joins the events of one operation. Identifiers appear only as keyed hashes. */
export const diagnosticContextSchema = z
  .strictObject({
    operationId: z.uuid(),
    parentOperationId: z.uuid(),
    workspaceHash: hexDigestSchema,
    runHash: hexDigestSchema,
    accountHash: hexDigestSchema,
  })
  .partial()
export type DiagnosticContext = z.infer<typeof diagnosticContextSchema>

/** The program files of the system, as stack frames name them. */
const ProgramBundles = [
  'main',
  'bridge',
  'agent-worker',
  'health-worker',
  'conversation-import-worker',
  'document-worker',
  'routine-store-worker',
  /** The window's page. */
  'index',
] as const

export const diagnosticErrorKindSchema = z.enum([
  'Error',
  'TypeError',
  'RangeError',
  'ReferenceError',
  'SyntaxError',
  'ProductError',
  'ValidationError',
  'Unknown',
])

export const diagnosticSystemCodeSchema = z.enum([
  'ENOENT',
  'EACCES',
  'EPERM',
  'ENOSPC',
  'EIO',
  'EXDEV',
  'EBUSY',
  'EINTR',
  'ETIMEDOUT',
  'ECONNRESET',
  'ECONNREFUSED',
  'ENOTFOUND',
])

/**
 * A place in a program file: bundle, line and column. The page is built as several files, of which each
 * but the first also has the name of its part.
 */
export const diagnosticFrameSchema = z
  .string()
  .max(100)
  .regex(new RegExp(`^(?:${ProgramBundles.join('|')}|index-\\w+):\\d+:\\d+$`))

/** What the log keeps of a failure. Its texts may quote the user, so none is kept. */
export const diagnosticErrorSummarySchema = z.strictObject({
  kind: diagnosticErrorKindSchema,
  code: productErrorCodeSchema.optional(),
  cause: sourceFailureCodeSchema,
  systemCode: diagnosticSystemCodeSchema.optional(),
  httpStatus: z.int().min(400).max(599).optional(),
  providerCode: sourceProviderCodeSchema.optional(),
  /** Innermost first. */
  frames: z.array(diagnosticFrameSchema).max(20),
})
export type DiagnosticErrorSummary = z.infer<typeof diagnosticErrorSummarySchema>

export const diagnosticRecordSchema = z.strictObject({
  schemaVersion: z.literal(1),
  timestamp: utcDateTimeSchema,
  /** One for each start of a process, and the record's place among those that it made. */
  launchId: z.uuid(),
  sequence: countSchema,
  event: diagnosticEventSchema,
  level: diagnosticLevelSchema,
  origin: diagnosticOriginSchema,
  /** Absent until the main process takes the record over. */
  component: diagnosticComponentSchema.optional(),
  /** Of `logging.repeated`: the event whose repeats were counted. */
  repeatedEvent: diagnosticEventSchema.optional(),
  context: diagnosticContextSchema,
  fields: diagnosticFieldsSchema,
  error: diagnosticErrorSummarySchema.optional(),
  /** The request channel whose call the record belongs to. */
  operation: z
    .string()
    .max(120)
    .regex(/^[a-zA-Z][a-zA-Z0-9._-]*$/)
    .optional(),
})
export type DiagnosticRecord = z.infer<typeof diagnosticRecordSchema>

const versionSchema = (length: number) =>
  z
    .string()
    .max(length)
    .regex(/^[\w.+-]+$/)

/** The versions and the platform of the main process that writes the log. */
export const diagnosticEnvironmentSchema = z.strictObject({
  appVersion: versionSchema(80),
  /** The digest of the main process's program file, or "unavailable". */
  buildId: versionSchema(100),
  platform: z.enum(['darwin', 'win32', 'linux']),
  architecture: z.enum(['arm64', 'x64', 'ia32']),
  /** The desktop layer, and the runtime under it. */
  shell: versionSchema(80),
  shellRuntime: versionSchema(80),
  packaged: z.boolean(),
  osVersion: z
    .string()
    .max(80)
    .regex(/^[\d.]+$/)
    .optional(),
})
export type DiagnosticEnvironment = z.infer<typeof diagnosticEnvironmentSchema>

export const diagnosticStatusSchema = z.object({
  availability: z.enum(['available', 'incomplete', 'unavailable']),
  bytes: countSchema,
  oldestAt: utcDateTimeSchema.nullable(),
  newestAt: utcDateTimeSchema.nullable(),
  /** Records that never reached the log. */
  dropped: countSchema,
  /** Entries of the log that cannot be read. */
  invalid: countSchema,
  /** The end of detailed logging; null when it is off. */
  debugUntil: utcDateTimeSchema.nullable(),
  reason: z.enum(['storage-unavailable', 'records-omitted']).nullable(),
})
export type DiagnosticStatus = z.infer<typeof diagnosticStatusSchema>

/** Describes an export that is ready to be looked through and saved. */
export const diagnosticPreviewSchema = z.object({
  id: z.uuid(),
  expiresAt: utcDateTimeSchema,
  recordCount: countSchema,
  /** Unreadable entries, and records left out because the export would be too large. */
  omitted: countSchema,
  zipBytes: countSchema,
  oldestAt: utcDateTimeSchema.nullable(),
  newestAt: utcDateTimeSchema.nullable(),
  environment: diagnosticEnvironmentSchema,
  incomplete: z.boolean(),
  /** The different environments that wrote the log, the latest 100. */
  recordedEnvironments: z.array(diagnosticEnvironmentSchema).max(100),
  omittedEnvironments: countSchema,
  dropped: countSchema,
})
export type DiagnosticPreview = z.infer<typeof diagnosticPreviewSchema>

export const diagnosticPreviewPageSchema = z.object({
  preview: diagnosticPreviewSchema,
  records: z.array(diagnosticRecordSchema).max(50),
  /** The place of the page's first record in the export. */
  offset: countSchema,
})
export type DiagnosticPreviewPage = z.infer<typeof diagnosticPreviewPageSchema>
