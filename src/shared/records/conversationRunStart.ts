import * as z from 'zod'
import { messageTextSchema } from './conversations.ts'
import { contextAttachmentSchema, runProfileSchema } from './runProfiles.ts'
import { hasMessageContent } from './runs.ts'

const messageFields = z.object({
  /** The mail thread that the conversation is about. */
  emailThreadId: z.string().min(1).max(1000).optional(),
  prompt: messageTextSchema,
  /** Absent for a new conversation. */
  conversationId: z.string().min(1).optional(),
  contexts: z.array(contextAttachmentSchema).max(10).default([]),
  runProfile: runProfileSchema.optional(),
})

const emptyMessage = { path: ['prompt'], message: 'Enter a message or add an attachment.' }

/** A message of the user that starts a run. */
export const conversationRunStartSchema = messageFields
  .extend({
    /** Whoever names the run can stop it while it starts, which may take long. */
    runId: z.uuid().optional(),
  })
  .refine(({ prompt, contexts }) => hasMessageContent(prompt, contexts), emptyMessage)
export type ConversationRunStart = z.infer<typeof conversationRunStartSchema>

/** A message that waits for its conversation's run to end. */
export const queuedRunStartSchema = messageFields
  .required({ conversationId: true, runProfile: true })
  .refine(({ prompt, contexts }) => hasMessageContent(prompt, contexts), emptyMessage)
export type QueuedRunStart = z.infer<typeof queuedRunStartSchema>
