import * as z from 'zod'
import { briefingStageSchema } from './briefing.ts'
import { runCommunicationSchema } from './communication.ts'
import { runExternalAccountSchema } from './externalAccounts.ts'
import { localExecutionEnvironmentSchema } from './localTools.ts'
import {
  contextAttachmentSchema,
  runConfigurationSchema,
  runModeSchema,
  usageContextSchema,
} from './runProfiles.ts'
import { hasMessageContent } from './runs.ts'
import { countSchema, recordIdSchema } from './scalars.ts'
import { trimmedText } from './trimmedText.ts'

/** An attachment with its content, as handed to a run. */
export const runAttachmentSchema = contextAttachmentSchema.extend({
  /** Text, Base64 or the path of a local file, as `encoding` says. */
  content: z.string().max(16_000_000),
  mediaType: z
    .enum([
      'image/jpeg',
      'image/png',
      'image/gif',
      'image/webp',
      'image/tiff',
      'image/bmp',
      'application/pdf',
      'audio/mpeg',
      'audio/mp4',
      'audio/wav',
      'audio/aac',
      'audio/flac',
      'audio/ogg',
      'audio/webm',
      'video/mp4',
      'video/quicktime',
      'video/x-m4v',
      'video/webm',
      'video/mpeg',
      'video/x-msvideo',
      'text/plain',
    ])
    .default('text/plain'),
  encoding: z.enum(['utf8', 'base64', 'path']).default('utf8'),
  truncated: z.boolean().default(false),
  /** An `internal` attachment is given to the model but never shown in the transcript. */
  visibility: z.enum(['visible', 'internal']).optional(),
})
export type RunAttachment = z.infer<typeof runAttachmentSchema>

/** Folders authorized for one run alone. */
export const transientAuthorizedRootsSchema = z.array(z.string().min(1).max(4096)).max(20)

const toolInputSchema = z.record(z.string(), z.unknown())
const maxTurnsSchema = z.int().min(1).max(64)
/**
 * In milliseconds since the epoch. From then on the run makes no more tool calls and finishes with
 * the evidence already received.
 */
const researchDeadlineSchema = countSchema.optional()

/** The request to start one model run. */
export const runRequestSchema = z
  .object({
    routineExecution: z
      .object({
        maxTurns: maxTurnsSchema,
        toolFree: z.boolean(),
        researchDeadlineAt: researchDeadlineSchema,
      })
      .optional(),
    briefingExecution: z
      .object({
        stage: briefingStageSchema,
        maxTurns: maxTurnsSchema,
        recoveryScope: recordIdSchema,
        researchDeadlineAt: researchDeadlineSchema,
      })
      .optional(),
    usageContext: usageContextSchema.optional(),
    communication: runCommunicationSchema.optional(),
    parentRunId: recordIdSchema.optional(),
    /** The one connector mutation that the run may perform: once, with exactly this input. */
    connectorMutation: z.object({ toolName: z.string(), input: toolInputSchema }).optional(),
    /** The run may call only the next planned read, in order, with the planned input. */
    connectorReadPlan: z
      .array(z.object({ toolName: z.string().min(1).max(1000), input: toolInputSchema }))
      .max(20)
      .optional(),
    /** Connectors whose signed-in account the run is to identify. */
    identityConnectorIds: z.array(z.string().min(1).max(80)).max(5).optional(),
    runId: recordIdSchema,
    workspaceId: recordIdSchema,
    workspacePath: z.string(),
    prompt: z.string(),
    contexts: z.array(runAttachmentSchema).max(10).optional(),
    /** The provider session to continue. */
    resumeSessionId: z.string().optional(),
    /** Absent for `interactive`. */
    mode: runModeSchema.optional(),
    requiredCapabilities: z.array(z.string().min(1).max(160)).max(50).optional(),
    transientAuthorizedRoots: transientAuthorizedRootsSchema.optional(),
    /** Those of Tavrin's own tools that have a service behind them; absent for all. */
    availableTools: z.array(z.string()).optional(),
    allowedConnectorTools: z.array(trimmedText(1000)).max(500).optional(),
    connectorDiscoveryEnabled: z.boolean().optional(),
    externalAccounts: z.array(runExternalAccountSchema).max(20).optional(),
    /** The JSON Schema of the run's structured output. */
    outputSchema: z.record(z.string(), z.unknown()).optional(),
    runConfiguration: runConfigurationSchema.optional(),
    localExecutionEnvironment: localExecutionEnvironmentSchema.optional(),
    /** Given instead of all that the agent would read in the workspace by itself. */
    workspaceInstructions: z.string().optional(),
  })
  .refine(({ prompt, contexts }) => hasMessageContent(prompt, contexts), {
    path: ['prompt'],
    message: 'Enter a message or add an attachment.',
  })
export type RunRequest = z.infer<typeof runRequestSchema>
