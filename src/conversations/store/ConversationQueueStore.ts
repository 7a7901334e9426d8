/*
 * Keeps one record for each workspace, with the messages that wait in its conversations. Reads
 * take the record from `WorkspaceRecords` and pick from its `turns`. Changes pass a callback that
 * gets the present queue and returns a pair: the next queue and the answer for the caller. The
 * callbacks build new objects instead of altering the queue they got, and one that throws returns
 * no next queue. Room is checked when a message is added.
 */
import * as z from 'zod'
import { compareTexts } from '../../shared/compareTexts.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type StoredQueuedMessage,
  storedQueuedMessageSchema,
} from '../../shared/records/conversations.ts'
import { hasMessageContent } from '../../shared/records/runs.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { WorkspaceRecords } from './WorkspaceRecords.ts'

const maximumInConversation = 20
/**
 * Five conversations with 20 messages each fill a workspace. The schema has the same limit, so
 * `enqueue` has to refuse a message before the record breaks it.
 */
const maximumInWorkspace = 100

const queueSchema = z.object({
  schemaVersion: z.literal(1),
  turns: z.array(storedQueuedMessageSchema).max(maximumInWorkspace),
})

/** The messages that wait for the end of an answer, with their attachments as they were then. */
export class ConversationQueueStore {
  #queues: WorkspaceRecords<typeof queueSchema>

  constructor(folder: string, files: EncryptedFiles) {
    this.#queues = new WorkspaceRecords(folder, files, queueSchema, { schemaVersion: 1, turns: [] })
  }

  /** Oldest first. */
  async list(workspaceId: string, conversationId: string) {
    const { turns } = await this.#queues.read(workspaceId)
    // `filter` makes a new array, so sorting it leaves the order of `turns` in the record alone.
    return turns
      .filter((message) => message.conversationId === conversationId)
      .sort((a, b) => compareTexts(a.queuedAt, b.queuedAt))
  }

  async find(workspaceId: string, messageId: string) {
    const { turns } = await this.#queues.read(workspaceId)
    return turns.find(({ id }) => id === messageId) ?? null
  }

  async enqueue(workspaceId: string, message: StoredQueuedMessage) {
    await this.#queues.change(workspaceId, (queue) => {
      // Checked inside the change, so that the room is counted in the very queue that gets the
      // message.
      assertRoom(queue.turns, message)
      return [{ ...queue, turns: [...queue.turns, message] }, undefined]
    })
  }

  /** Changes the prompt and answers the changed message. */
  update(workspaceId: string, messageId: string, prompt: string) {
    return this.#queues.change(workspaceId, (queue) => {
      const message = queue.turns.find(({ id }) => id === messageId)
      if (!message) throw new ProductError('not-found', 'Queued message not found')
      // Judged together with the attachments the message already has, since only the prompt
      // changes here.
      if (!hasMessageContent(prompt, message.contexts)) {
        throw new ProductError('validation-failed', 'A queued message needs text or an attachment.')
      }
      const changed = { ...message, prompt }
      // Compared by identity with the message found above, so the changed one takes its exact
      // place in the queue.
      const turns = queue.turns.map((queued) => (queued === message ? changed : queued))
      return [{ ...queue, turns }, changed]
    })
  }

  /** Answers whether there was such a message. */
  async remove(workspaceId: string, messageId: string) {
    return (await this.#removeAll(workspaceId, ({ id }) => id === messageId)) > 0
  }

  /** Answers how many messages there were. */
  clearConversation(workspaceId: string, conversationId: string) {
    return this.#removeAll(workspaceId, (message) => message.conversationId === conversationId)
  }

  #removeAll(workspaceId: string, isRemoved: (message: StoredQueuedMessage) => boolean) {
    return this.#queues.change(workspaceId, (queue) => {
      const turns = queue.turns.filter((message) => !isRemoved(message))
      const count = queue.turns.length - turns.length
      // Without a match the same queue object goes back with a count of 0, which `remove` turns
      // into false.
      return [count > 0 ? { ...queue, turns } : queue, count]
    })
  }
}

function assertRoom(messages: StoredQueuedMessage[], { id, conversationId }: StoredQueuedMessage) {
  const refuse = (message: string) => new ProductError('conflict', message)
  const neighbours = messages.filter((message) => message.conversationId === conversationId)
  // Comes before the limits, so that a repeated id is reported as such even when the queue is
  // full.
  if (messages.some((message) => message.id === id)) throw refuse('Queued message already exists')
  // With 19 waiting, one more still fits and makes 20; the next one is refused.
  if (neighbours.length >= maximumInConversation) {
    throw refuse(`A conversation can hold up to ${maximumInConversation} queued messages.`)
  }
  if (messages.length >= maximumInWorkspace) {
    throw refuse('The message queue is full. Run or remove a queued message first.')
  }
}
