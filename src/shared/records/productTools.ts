import * as z from 'zod'
import { calendarDateSchema, countSchema, recordIdSchema } from './scalars.ts'
import { memoryPromotionRequestSchema } from './taskCommands.ts'
import { newObligationSchema, obligationDueSchema, obligationPatchSchema } from './tasks.ts'
import { trimmedText } from './trimmedText.ts'

/** What the model may pass to the tools by which it finds and reads the user's sources. */
export const ConnectorToolArguments = {
  connector_evidence: z.object({
    /** Of one saved answer. */
    key: z.string().length(64).optional(),
  }),
  connector_status: z.object({}),
  connector_tool_list: z.object({
    connectorId: z.string().optional(),
    query: z.string().max(500).optional(),
    offset: countSchema.default(0),
    limit: z.int().min(1).max(20).default(20),
  }),
  connector_tool_call: z.object({
    toolName: z.string().min(1).max(500),
    input: z.record(z.string(), z.unknown()),
  }),
}
export type ConnectorToolName = keyof typeof ConnectorToolArguments

/** … to read and correct the user's priorities. */
export const WorkingPictureToolArguments = {
  working_picture_read: z.strictObject({}),
  working_picture_update: z.strictObject({
    expectedRevision: z.string().min(1),
    /** Is added to what the user has shared before. */
    context: trimmedText(12_000).optional(),
    /** All of them: what is missing here is no longer a priority. */
    priorities: z
      .array(z.strictObject({ title: trimmedText(300), nextAction: trimmedText(1000) }))
      .min(1)
      .max(3)
      .optional(),
  }),
}
export type WorkingPictureToolName = keyof typeof WorkingPictureToolArguments

/** Names one task in words. */
const selectorSchema = trimmedText(500, 2)
const someTasks = z.strictObject({ selectors: z.array(selectorSchema).min(1).max(20) })

/** … to read and change the user's tasks. */
export const TaskToolArguments = {
  obligation_today_list: z.strictObject({}),
  obligation_ledger_search: z.strictObject({ text: trimmedText(500) }),
  obligation_create: newObligationSchema,
  obligation_prepare_memory_promotion: memoryPromotionRequestSchema,
  obligation_promote_from_memory: memoryPromotionRequestSchema,
  obligation_retry_memory_promotion: z.strictObject({}),
  obligation_accept_memory_promotion: z.strictObject({ proposalId: recordIdSchema }),
  obligation_edit: z.strictObject({ selector: selectorSchema, patch: obligationPatchSchema }),
  obligation_reschedule: z.strictObject({
    selector: selectorSchema,
    due: obligationDueSchema.nullable().optional(),
    scheduledFor: calendarDateSchema.nullable().optional(),
  }),
  obligation_complete: someTasks,
  obligation_reopen: someTasks,
  obligation_dismiss: someTasks,
}
export type TaskToolName = keyof typeof TaskToolArguments

/** … to read or renew the daily briefing. */
export const BriefingToolArguments = {
  briefing_read: z.strictObject({ localDate: calendarDateSchema.optional() }),
  briefing_refresh: z.strictObject({}),
}
export type BriefingToolName = keyof typeof BriefingToolArguments

/** … to read what needs attention in the user's mail. */
export const EmailTriageToolArguments = {
  email_triage_list: z.strictObject({}),
  email_triage_thread: z.strictObject({ threadId: z.string().min(1).max(1000) }),
}
export type EmailTriageToolName = keyof typeof EmailTriageToolArguments
