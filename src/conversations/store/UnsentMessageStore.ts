import * as z from 'zod'
import { messageTextSchema } from '../../shared/records/conversations.ts'
import { contextAttachmentSchema } from '../../shared/records/runProfiles.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { WorkspaceRecords } from './WorkspaceRecords.ts'

const mostMessages = 20

const unsentMessageSchema = z.object({
  /** Null for a new conversation. */
  conversationId: z.string().min(1).nullable(),
  text: messageTextSchema,
  /** A file or folder is known by its place. */
  attachments: z.array(z.union([z.object({ path: z.string() }), contextAttachmentSchema])).max(10),
})
export type UnsentMessage = z.infer<typeof unsentMessageSchema>

const recordSchema = z.object({
  schemaVersion: z.literal(1),
  messages: z.array(unsentMessageSchema),
})

/** What the user has written into conversations and not sent yet. */
export class UnsentMessageStore {
  #records: WorkspaceRecords<typeof recordSchema>

  constructor(folder: string, files: EncryptedFiles) {
    this.#records = new WorkspaceRecords(folder, files, recordSchema, {
      schemaVersion: 1,
      messages: [],
    })
  }

  async read(workspaceId: string, conversationId: string | null) {
    const { messages } = await this.#records.read(workspaceId)
    return messages.find((message) => message.conversationId === conversationId)
  }

  /** Takes the place of what was written there before. An empty message leaves nothing. */
  save(workspaceId: string, message: UnsentMessage) {
    const { conversationId, text, attachments } = message
    const isEmpty = text === '' && attachments.length === 0
    return this.#records.change(workspaceId, (record) => {
      const others = record.messages.filter((other) => other.conversationId !== conversationId)
      if (isEmpty && others.length === record.messages.length) return [record, undefined]
      const messages = isEmpty ? others : [...others, message].slice(-mostMessages)
      return [{ ...record, messages }, undefined]
    })
  }
}
