import * as z from 'zod'
import { countSchema, hexDigestSchema, offsetDateTimeSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

export const localToolNameSchema = z.enum([
  'file_read',
  'file_view_image',
  'file_show',
  'file_list',
  'file_search',
  'file_write',
  'file_patch',
  'file_move',
  'file_delete',
  'file_undo',
  'command_execute',
])
export type LocalToolName = z.infer<typeof localToolNameSchema>

/** What the model is told about the computer on which its commands run. */
export const localExecutionEnvironmentSchema = z.object({
  platform: z.enum(['windows', 'macos', 'linux']),
  shell: z.enum(['powershell', 'zsh', 'bash', 'sh', 'unknown']),
})
export type LocalExecutionEnvironment = z.infer<typeof localExecutionEnvironmentSchema>

export const localToolSettingsSchema = z.object({
  enabled: z.boolean(),
  fileOperationsEnabled: z.boolean(),
  commandExecutionEnabled: z.boolean(),
  /** Folders that the user authorized earlier. */
  rememberedRoots: z.array(z.string().min(1).max(4096)).max(100),
  /** Also caps the time that a command asks for itself. */
  commandTimeoutMinutes: z.int().min(1).max(120),
  maximumConcurrentCommands: z.int().min(1).max(8),
})
export type LocalToolSettings = z.infer<typeof localToolSettingsSchema>

export const defaultLocalToolSettings = (): LocalToolSettings => ({
  enabled: true,
  fileOperationsEnabled: true,
  commandExecutionEnabled: true,
  rememberedRoots: [],
  commandTimeoutMinutes: 30,
  maximumConcurrentCommands: 2,
})

/** Absolute, or relative to the workspace folder. */
const localPathSchema = trimmedText(4096)
const folderSchema = localPathSchema.default('.')
/** The revision that the caller last saw: the operation is refused when the target has changed. */
const revisionSchema = z.string().length(64)
const expectedRevisionSchema = revisionSchema.optional()
/** Deliverables are shown to the user as results of the conversation. */
const presentationSchema = z.enum(['deliverable', 'background']).default('deliverable')
const offSchema = z.boolean().default(false)

/** The arguments of each tool, in the order in which a run is offered the tools. */
export const LocalToolArguments = {
  file_view_image: z.object({ path: localPathSchema }),
  file_show: z.object({ path: localPathSchema }),
  file_read: z.object({
    path: localPathSchema,
    maximumBytes: z.int().min(1).max(1_000_000).default(256_000),
  }),
  file_list: z.object({
    path: folderSchema,
    recursive: offSchema,
    maximumDepth: z.int().min(1).max(10).default(4),
    limit: z.int().min(1).max(1000).default(250),
  }),
  file_search: z.object({
    path: folderSchema,
    query: z.string().min(1).max(2000),
    caseSensitive: offSchema,
    limit: z.int().min(1).max(500).default(100),
  }),
  file_write: z.object({
    presentation: presentationSchema,
    path: localPathSchema,
    content: z.string().max(8_000_000),
    expectedRevision: expectedRevisionSchema,
  }),
  file_patch: z.object({
    presentation: presentationSchema,
    path: localPathSchema,
    expectedRevision: revisionSchema,
    oldText: z.string().min(1).max(2_000_000),
    newText: z.string().max(2_000_000),
    replaceAll: offSchema,
  }),
  file_move: z.object({
    source: localPathSchema,
    destination: localPathSchema,
    expectedRevision: expectedRevisionSchema,
  }),
  file_delete: z.object({ path: localPathSchema, expectedRevision: expectedRevisionSchema }),
  file_undo: z.object({ undoToken: z.uuid() }),
  command_execute: z.object({
    presentation: presentationSchema,
    /** Files that the command is to produce. */
    outputPaths: z
      .array(localPathSchema)
      .max(50)
      .default(() => []),
    command: trimmedText(100_000),
    cwd: folderSchema,
    timeoutSeconds: z.int().min(1).max(7200).optional(),
    environment: z
      .record(z.string().regex(/^[A-Za-z_][A-Za-z0-9_]*$/), z.string().max(16_000))
      .refine(
        (environment) => Object.keys(environment).length <= 50,
        'No more than 50 environment values may be supplied',
      )
      .default(() => ({})),
  }),
} satisfies Record<LocalToolName, z.ZodType>
export type LocalToolArguments = {
  [Tool in LocalToolName]: z.infer<(typeof LocalToolArguments)[Tool]>
}

const imageSideSchema = z.int().min(1).max(2048)

export const localImageResultSchema = z.object({
  /** Base64 */
  data: z.string().min(1).max(6_000_000),
  mimeType: z.enum(['image/png', 'image/jpeg']),
  width: imageSideSchema,
  height: imageSideSchema,
})
export type LocalImageResult = z.infer<typeof localImageResultSchema>

/** Written once for every tool call, failed ones included. */
const localToolReceiptSchema = z.object({
  receiptId: z.uuid(),
  runId: recordIdSchema,
  toolName: localToolNameSchema,
  /** `partial`: an item was copied, but its source could not be removed. */
  status: z.enum(['succeeded', 'partial', 'failed', 'blocked', 'cancelled']),
  policyVersion: recordIdSchema,
  targetLabel: z.string().max(200),
  summary: z.string().max(1000),
  occurredAt: offsetDateTimeSchema,
  durationMs: countSchema,
  reversible: z.boolean(),
  undoToken: z.uuid().nullable(),
  /** The digest of what was read, listed, found, written or output. */
  evidenceHash: hexDigestSchema.nullable(),
  exitCode: z.int().nullable(),
  outputTruncated: z.boolean(),
})
export type LocalToolReceipt = z.infer<typeof localToolReceiptSchema>

/** What is needed to revert one file change. */
export const localUndoRecordSchema = z.discriminatedUnion('operation', [
  z.object({
    operation: z.literal('write'),
    undoToken: z.uuid(),
    target: z.string(),
    existed: z.boolean(),
    previousContentBase64: z.string().nullable(),
    /** Permission bits */
    previousMode: z.int().nullable(),
    expectedCurrentRevision: revisionSchema,
    createdAt: offsetDateTimeSchema,
  }),
  z.object({
    operation: z.literal('move'),
    undoToken: z.uuid(),
    source: z.string(),
    destination: z.string(),
    /** The source could not be removed: both copies remain. */
    sourceRetained: z.boolean(),
    expectedCurrentRevision: revisionSchema.nullable(),
    createdAt: offsetDateTimeSchema,
  }),
  z.object({
    operation: z.literal('delete'),
    undoToken: z.uuid(),
    target: z.string(),
    trashedPath: z.string(),
    sourceRetained: z.boolean(),
    createdAt: offsetDateTimeSchema,
  }),
])
export type LocalUndoRecord = z.infer<typeof localUndoRecordSchema>
