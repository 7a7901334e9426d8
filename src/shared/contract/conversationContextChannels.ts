import * as z from 'zod'
import { messageTextSchema } from '../records/conversations.ts'
import { fileDeliverableReferenceSchema } from '../records/deliverables.ts'
import { contextAttachmentSchema } from '../records/runProfiles.ts'
import { artifactReferenceSchema } from '../records/runs.ts'
import { countSchema } from '../records/scalars.ts'
import { opened, request, revealed } from './channel.ts'

const deliverable = z.object({ reference: fileDeliverableReferenceSchema })

const attachments = z.array(contextAttachmentSchema).max(10)

/** Null is a new conversation. */
const place = z.object({ conversationId: z.string().min(1).nullable() })
const unsent = z.object({ text: messageTextSchema, contexts: attachments })

/**
 * What `conversation.context.register-files` takes: the files that the user dropped. That channel
 * stands outside the table, for only the bridge may ask it: the page never learns where a file lies.
 */
export const registerFilesRequestSchema = z.object({
  paths: z.array(z.string().min(1)).min(1).max(10),
})

export const conversationContextChannels = {
  /** Opens a deliverable, a memory or a library item that the conversation showed. */
  'conversation.artifact.open': request(z.object({ reference: artifactReferenceSchema }), opened),
  'conversation.artifact.preview': request(
    deliverable,
    z.object({ text: z.string(), truncated: z.boolean() }),
  ),
  'conversation.artifact.reveal': request(deliverable, revealed),
  'conversation.copyResponse': request(
    z.object({ text: z.string().min(1).max(10_000_000) }),
    z.object({ copied: z.literal(true) }),
  ),

  'conversation.context.choose': request(
    z.object({ kind: z.enum(['files', 'folder']) }),
    attachments,
  ),
  'conversation.context.register-clipboard-images': request(
    z.object({ maximumItems: z.int().min(1).max(10) }),
    attachments,
  ),
  /** The attachments are no longer needed. */
  'conversation.context.release': request(
    z.object({ referenceIds: z.array(z.string().min(1)).max(10) }),
    z.object({ released: countSchema }),
  ),

  /** What is written and not sent, for the next start of the application. */
  'conversation.unsent.save': request(place.extend(unsent.shape), z.object({ saved: z.boolean() })),
  'conversation.unsent.read': request(place, unsent),
}
