import * as z from 'zod'
import { controlledToolFailureSchema } from '../errors/controlledToolFailure.ts'
import { actionIntentSchema, actionReceiptSchema } from './actionPolicy.ts'
import { connectorObservationSchema } from './connectors.ts'
import { runRequestSchema } from './runRequests.ts'
import { runEventSchema } from './runs.ts'
import { modelCatalogSchema, skillCatalogSchema, usageReportSchema } from './runtimeStatus.ts'
import { offsetDateTimeSchema } from './scalars.ts'

const nonEmptyText = z.string().min(1)
const errorTextSchema = z.string().nullable()
const toolInputSchema = z.record(z.string(), z.unknown())

const inquiry = {
  requestId: nonEmptyText,
  executablePath: nonEmptyText,
  workspacePath: nonEmptyText,
}

const toolResponseSchema = z.object({
  type: z.literal('tool-response'),
  requestId: z.string(),
  result: z.unknown(),
  error: controlledToolFailureSchema.nullable(),
})

const policyResponseSchema = z.object({
  type: z.literal('policy-response'),
  requestId: z.string(),
  allowed: z.boolean(),
  rule: z.string(),
  denialMessage: z.string().max(1000).optional(),
  policyVersion: z.string(),
  intent: actionIntentSchema.nullable(),
  receipt: actionReceiptSchema.nullable(),
  error: errorTextSchema,
})
export type PolicyResponse = z.infer<typeof policyResponseSchema>

const actionOutcomeResponseSchema = z.object({
  type: z.literal('action-outcome-response'),
  requestId: z.string(),
  receipt: actionReceiptSchema.nullable(),
  error: errorTextSchema,
})

/** What the main process asks of the agent runtime process, and how it answers its requests. */
export const agentWorkerInboundMessageSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('start'),
    request: runRequestSchema,
    /** The command-line agent that the run drives. */
    executablePath: nonEmptyText,
  }),
  z.object({ type: z.literal('cancel'), runId: nonEmptyText }),
  z.object({ type: z.literal('ping'), nonce: z.string() }),
  z.object({ type: z.literal('model-catalog'), ...inquiry }),
  z.object({ type: z.literal('skill-catalog'), ...inquiry }),
  z.object({ type: z.literal('usage'), ...inquiry }),
  toolResponseSchema,
  policyResponseSchema,
  actionOutcomeResponseSchema,
])
export type AgentWorkerInboundMessage = z.infer<typeof agentWorkerInboundMessageSchema>

/** What the agent runtime process tells and asks the main process. */
export const agentWorkerOutboundMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('worker-ready'), occurredAt: offsetDateTimeSchema }),
  z.object({ type: z.literal('pong'), nonce: z.string() }),
  z.object({ type: z.literal('run-event'), event: runEventSchema }),
  z.object({ type: z.literal('connector-observation'), observation: connectorObservationSchema }),
  z.object({
    type: z.literal('tool-request'),
    requestId: z.string(),
    runId: z.string(),
    /** Without the prefix under which the model sees it. */
    toolName: z.string(),
    input: toolInputSchema,
  }),
  z.object({
    type: z.literal('policy-request'),
    requestId: z.string(),
    runId: z.string(),
    toolCallId: z.string(),
    /** As the model called it. */
    toolName: z.string(),
    input: toolInputSchema,
  }),
  z.object({
    type: z.literal('action-outcome-request'),
    requestId: z.string(),
    runId: z.string(),
    toolCallId: z.string(),
    toolName: z.string(),
    output: z.unknown(),
    error: errorTextSchema,
  }),
  z.object({
    type: z.literal('model-catalog-result'),
    requestId: nonEmptyText,
    catalog: modelCatalogSchema.nullable(),
    error: errorTextSchema,
  }),
  z.object({
    type: z.literal('skill-catalog-result'),
    requestId: nonEmptyText,
    catalog: skillCatalogSchema.nullable(),
    error: errorTextSchema,
  }),
  z.object({
    type: z.literal('usage-result'),
    requestId: nonEmptyText,
    usage: usageReportSchema.nullable(),
    error: errorTextSchema,
  }),
])
export type AgentWorkerOutboundMessage = z.infer<typeof agentWorkerOutboundMessageSchema>

/** How long a request to the main process may wait for its reply, in milliseconds. */
export const RequestDeadlines = {
  /** Longer than the longest command may take, so that its own time limit answers first. */
  command: 7_210_000,
  /** Tools that wait for a model run of their own, which judges a change or reads a source. */
  modelRun: 300_000,
  /** Tools that read or move much, or wait for their turn to save. */
  longWork: 120_000,
  other: 30_000,
} as const
