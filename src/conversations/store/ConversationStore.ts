import { join, sep } from 'node:path'
import type { ConversationStatistics } from '../../shared/conversations/conversationStatistics.ts'
import type { MessageEvent } from '../../shared/conversations/messageEvents.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { runSerialByPath } from '../../shared/node/storage/runSerialByPath.ts'
import {
  findUnfinishedWrites,
  removeUnfinishedWrites,
} from '../../shared/node/storage/unfinishedWrites.ts'
import type {
  ConversationPageRequest,
  ConversationRecord,
} from '../../shared/records/conversations.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { AnswerBuffer } from './AnswerBuffer.ts'
import { Conversation, type StoredConversation } from './Conversation.ts'
import { ConversationFolder, manifestFile } from './ConversationFolder.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { fileNameFor } from './fileNameFor.ts'
import { conversationEnding, findConversations } from './findConversations.ts'
import { readManyFiles } from './readManyFiles.ts'

export type { StoredConversation } from './Conversation.ts'

/** A conversation as far as lists know it. Frozen, since it is the store's own. */
export interface ConversationDescriptor {
  readonly metadata: ConversationRecord
  /** Another object after each change of the events. */
  readonly statistics: ConversationStatistics
}

interface Place {
  path: string
  conversation: Conversation
}

/**
 * Keeps the conversations of all workspaces on this computer, encrypted. Each method waits for those
 * called before it on the same conversation. Whoever reads, decides and then writes takes a turn of
 * `ConversationOperations` around all three.
 */
export class ConversationStore {
  #root: string
  #files: EncryptedFiles
  #workspaces = new Map<string, Promise<Map<string, Place>>>()
  /** By the path of each conversation that has been answered since the start. */
  #answers = new Map<string, AnswerBuffer>()

  constructor(root: string, files: EncryptedFiles) {
    this.#root = root
    this.#files = files
  }

  /** A new conversation without events. */
  create(metadata: ConversationRecord) {
    return this.createRecord({ metadata, events: [] })
  }

  createRecord(record: StoredConversation) {
    const { workspaceId, conversationId } = record.metadata
    return this.#inTurn(workspaceId, conversationId, (conversation) => conversation.create(record))
  }

  /** Puts a whole conversation in the place of the one that has its id. */
  replace(record: StoredConversation) {
    const { workspaceId, conversationId } = record.metadata
    return this.#inTurn(workspaceId, conversationId, (conversation) => conversation.replace(record))
  }

  async describe(
    workspaceId: string,
    conversationId: string,
  ): Promise<ConversationDescriptor | null> {
    const { path, conversation } = await this.#place(workspaceId, conversationId)
    return conversation.known ?? runSerialByPath(path, () => conversation.describe())
  }

  load(workspaceId: string, conversationId: string) {
    return this.#inTurn(workspaceId, conversationId, (conversation) => conversation.load())
  }

  /** Needs no key, so that what concerns no conversation works without one. */
  async hasConversations(workspaceId: string) {
    const places = await this.#places(workspaceId)
    return [...places.values()].some(({ conversation }) => conversation.known !== null)
  }

  /** All but those that can't be read: one damaged file must not take the others away. */
  async listDescriptors(
    workspaceId: string,
    signal?: AbortSignal,
  ): Promise<ConversationDescriptor[]> {
    signal?.throwIfAborted()
    await this.#files.unlock()
    const places = [...(await this.#places(workspaceId)).values()]
    const unknown = places.filter(({ conversation }) => conversation.known === undefined)
    const found = await readManyFiles(unknown.map(({ path }) => manifestFile(path)))
    const work = new LongWork()
    const read = ({ path, conversation }: Place) =>
      runSerialByPath(path, async () => {
        if (work.isPauseDue) await work.pause()
        signal?.throwIfAborted()
        await conversation.describe(found.get(manifestFile(path)))
      })
    await eachInParallel(unknown, read, 16)
    return places.flatMap(({ conversation }) => conversation.known ?? [])
  }

  async listMetadata(workspaceId: string) {
    return (await this.listDescriptors(workspaceId)).map(({ metadata }) => metadata)
  }

  /** The events of some of the conversation's runs. */
  readEventPage(workspaceId: string, conversationId: string, page: ConversationPageRequest) {
    return this.#inTurn(workspaceId, conversationId, (conversation) =>
      conversation.readEventPage(page),
    )
  }

  /** The first message that holds the text, which is in lower case. */
  findTextEvent(
    workspaceId: string,
    conversationId: string,
    text: string,
    signal?: AbortSignal,
  ): Promise<MessageEvent | null> {
    return this.#inTurn(workspaceId, conversationId, (conversation) => {
      signal?.throwIfAborted()
      return conversation.findTextEvent(text)
    })
  }

  /** Adds events that are complete, such as imported ones. When it fails, none of them is stored. */
  async appendEvents(workspaceId: string, conversationId: string, events: RunEvent[]) {
    if (events.length === 0) return
    await this.#inTurn(workspaceId, conversationId, (conversation) => conversation.append(events))
  }

  /**
   * Adds one event of a running answer and resolves when it is stored, for a streamed fragment at
   * once. What can't be stored now is tried again with the next write.
   */
  async appendRunEvent(workspaceId: string, conversationId: string, event: RunEvent) {
    const { path, conversation } = await this.#place(workspaceId, conversationId)
    let answer = this.#answers.get(path)
    if (!answer) {
      answer = new AnswerBuffer({
        inTurn: (work) => runSerialByPath(path, work),
        store: (events) => conversation.appendToAnswer(events),
      })
      this.#answers.set(path, answer)
    }
    await answer.add(event)
  }

  /**
   * Gives the last run the end that it lacks. Unlike an event of a running answer it is not tried again,
   * for the real end may then be waiting.
   */
  endRun(workspaceId: string, conversationId: string, end: RunEvent) {
    return this.#inTurn(workspaceId, conversationId, (conversation) =>
      conversation.appendToAnswer([end]),
    )
  }

  updateMetadata(workspaceId: string, conversationId: string, change: Partial<ConversationRecord>) {
    return this.#inTurn(workspaceId, conversationId, (conversation) =>
      conversation.updateMetadata(change),
    )
  }

  async deletePermanently(workspaceId: string, conversationId: string) {
    const { path, conversation } = await this.#place(workspaceId, conversationId)
    await runSerialByPath(path, () => {
      this.#answers.get(path)?.clear()
      return conversation.remove()
    })
  }

  /** Removes what writes have left beside the conversations when the application was killed. */
  async removeLeftovers(workspaceId: string) {
    const places = await this.#places(workspaceId)
    if (places.size === 0) return
    const files = await findUnfinishedWrites(this.#folderOf(workspaceId))
    // Some of them may just be on their way, but not in a turn of their conversation.
    for (const name of new Set(files.map((file) => file.split(sep)[0]!))) {
      const path = places.get(name)?.path
      if (path) await runSerialByPath(path, () => removeUnfinishedWrites(path))
    }
  }

  /** Writes what still waits. */
  async close() {
    await Promise.allSettled([...this.#answers.values()].map((answer) => answer.write()))
  }

  async #inTurn<T>(
    workspaceId: string,
    conversationId: string,
    work: (conversation: Conversation) => Promise<T>,
  ) {
    const { path, conversation } = await this.#place(workspaceId, conversationId)
    return runSerialByPath(path, async () => {
      // A full disk must not keep the user from what is stored.
      await this.#answers.get(path)?.writeNow().catch(recordStorageFailure)
      return work(conversation)
    })
  }

  async #place(workspaceId: string, conversationId: string) {
    const places = await this.#places(workspaceId)
    const name = fileNameFor(conversationId) + conversationEnding
    const place = places.get(name) ?? this.#makePlace(workspaceId, name, false)
    places.set(name, place)
    return place
  }

  #places(workspaceId: string) {
    const open = async () => {
      const names = await findConversations(this.#folderOf(workspaceId))
      return new Map(names.map((name) => [name, this.#makePlace(workspaceId, name, true)]))
    }
    let places = this.#workspaces.get(workspaceId)
    if (!places) {
      places = open()
      this.#workspaces.set(workspaceId, places)
      places.catch(() => this.#workspaces.delete(workspaceId))
    }
    return places
  }

  #makePlace(workspaceId: string, name: string, exists: boolean): Place {
    const path = join(this.#folderOf(workspaceId), name)
    return {
      path,
      conversation: new Conversation(new ConversationFolder(path, this.#files), exists),
    }
  }

  #folderOf(workspaceId: string) {
    return join(this.#root, fileNameFor(workspaceId))
  }
}
