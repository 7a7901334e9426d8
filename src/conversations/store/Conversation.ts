import { conversationAttention } from '../../shared/conversations/conversationAttention.ts'
import {
  advanceConversationStatistics,
  conversationStatistics,
} from '../../shared/conversations/conversationStatistics.ts'
import { groupEventsByRun } from '../../shared/conversations/groupEventsByRun.ts'
import { isEndOfRun } from '../../shared/conversations/isEndOfRun.ts'
import { joinFragments } from '../../shared/conversations/joinFragments.ts'
import { applyEventToRecord } from '../../shared/conversations/readState.ts'
import { runPageWindow } from '../../shared/conversations/runPageWindow.ts'
import { writtenMessages } from '../../shared/conversations/writtenMessages.ts'
import { deepFreeze } from '../../shared/deepFreeze.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type ConversationPageRequest,
  type ConversationRecord,
  conversationRecordSchema,
  type EventPosition,
} from '../../shared/records/conversations.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type {
  ChunkDescriptor,
  ConversationFolder,
  ConversationManifest,
} from './ConversationFolder.ts'
import { hasRoom, maximumChunkEvents } from './cutIntoChunks.ts'

/** A whole conversation. */
export interface StoredConversation {
  metadata: ConversationRecord
  events: RunEvent[]
}

/** One conversation of the store, or the place for one. Its methods run one at a time. */
export class Conversation {
  #folder: ConversationFolder
  /** Null when there is no conversation here, nothing while nobody has looked. */
  #manifest: ConversationManifest | null | undefined
  /** The last chunk of a running answer, so that no further piece has to read it again. */
  #openChunk: { chunkId: string; events: RunEvent[] } | undefined

  constructor(folder: ConversationFolder, exists: boolean) {
    this.#folder = folder
    this.#manifest = exists ? undefined : null
  }

  /** What is known of it already. */
  get known() {
    return this.#manifest
  }

  /** Null too for one that can't be read: its files stay, but it must not hold up the others. */
  async describe(found?: Buffer) {
    if (this.#manifest !== undefined) return this.#manifest
    const manifest = await readIfPossible(() => this.#folder.readManifest(found))
    return this.#keep(manifest ?? null)
  }

  async create({ metadata, events }: StoredConversation) {
    if (await this.load()) throw new ProductError('conflict', 'Conversation already exists')
    await this.#folder.putAside()
    await this.#writeWhole({ metadata, events })
  }

  async replace(conversation: StoredConversation) {
    await this.#require()
    await this.#writeWhole(conversation)
  }

  /** Null as `describe` is. */
  async load(): Promise<StoredConversation | null> {
    const manifest = await this.describe()
    if (!manifest) return null
    const chunks = await readIfPossible(async () => {
      const chunks: RunEvent[][] = []
      for (const chunk of manifest.chunks) chunks.push(await this.#folder.readChunk(chunk))
      return chunks
    })
    return chunks ? { metadata: manifest.metadata, events: chunks.flat() } : null
  }

  /** Fewer runs than asked for when they hold more events than the window takes at once. */
  async readEventPage(page: ConversationPageRequest) {
    const { chunks, statistics } = await this.#require()
    const cursor = page.direction === 'around' ? await this.#findRun(page.target) : page.cursor
    let { startRun, endRun } = runPageWindow(statistics.runCount, { ...page, cursor })
    const runs: RunEvent[][] = []
    for (const chunk of chunks) {
      const [first, end] = [startRun - chunk.startRun, endRun - chunk.startRun]
      if (end <= 0 || first >= chunk.runCount) continue
      const chunkRuns = groupEventsByRun(await this.#folder.readChunk(chunk))
      runs.push(...chunkRuns.slice(Math.max(0, first), end).map(({ events }) => events))
    }
    const wanted = { newer: startRun, around: cursor!, latest: endRun, older: endRun }[
      page.direction
    ]
    while (runs.length > 1 && runs.flat().length > maximumChunkEvents) {
      if (wanted - startRun > endRun - 1 - wanted) {
        runs.shift()
        startRun++
      } else {
        runs.pop()
        endRun--
      }
    }
    return { events: runs.flat(), startRun, endRun, totalRuns: statistics.runCount }
  }

  async findTextEvent(text: string) {
    for (const chunk of (await this.#require()).chunks) {
      const events = await this.#folder.readChunk(chunk)
      const match = writtenMessages(events).find((event) =>
        event.text.toLocaleLowerCase().includes(text),
      )
      if (match) return match
    }
    return null
  }

  async append(events: RunEvent[]) {
    const { chunks, statistics } = await this.#require()
    const last = chunks.at(-1)
    const isOpen =
      last &&
      (statistics.lastRunId === events[0]!.runId ||
        hasRoom(last.runCount + 1, last.eventCount + events.length))
    const before = isOpen ? await this.#folder.readChunk(last) : []
    await this.#writeEnd(isOpen ? chunks.slice(0, -1) : chunks, [...before, ...events], events)
  }

  /**
   * Adds events of one running answer. Until it ends, it has a chunk of its own, so that a further
   * piece of it repeats no other run.
   */
  async appendToAnswer(events: RunEvent[]) {
    const { chunks, statistics } = await this.#require()
    const last = chunks.at(-1)
    const goesOn = last && statistics.lastRunId === events[0]!.runId
    const kept = goesOn ? chunks.slice(0, -1) : chunks
    const answer = goesOn ? [...(await this.#readOpenChunk(last)), ...events] : events
    if (events.some(isEndOfRun)) {
      this.#openChunk = undefined
      await this.#endAnswer(kept, answer, events)
    } else {
      const { chunkId, eventCount } = await this.#writeEnd(kept, answer, events)
      this.#openChunk = eventCount === answer.length ? { chunkId, events: answer } : undefined
    }
  }

  async updateMetadata(change: Partial<ConversationRecord>) {
    const manifest = await this.#require()
    const metadata = conversationRecordSchema.parse({ ...manifest.metadata, ...change })
    await this.#writeManifest({ ...manifest, metadata })
    return metadata
  }

  async remove() {
    await this.#folder.remove()
    this.#keep(null)
  }

  async #require() {
    const manifest = await this.describe()
    if (!manifest) throw new ProductError('not-found', 'Conversation not found')
    return manifest
  }

  async #findRun(target: EventPosition | undefined) {
    for (const chunk of (await this.#require()).chunks) {
      const runs = groupEventsByRun(await this.#folder.readChunk(chunk))
      const index = runs.findIndex(
        ({ runId, events }) =>
          runId === target?.runId && events.some(({ sequence }) => sequence === target.sequence),
      )
      if (index >= 0) return chunk.startRun + index
    }
    return null
  }

  async #readOpenChunk(chunk: ChunkDescriptor) {
    if (this.#openChunk?.chunkId === chunk.chunkId) return this.#openChunk.events
    return this.#folder.readChunk(chunk)
  }

  /** Nobody reads its fragments one by one any more, and it moves in with the runs before it. */
  async #endAnswer(kept: ChunkDescriptor[], answer: RunEvent[], events: RunEvent[]) {
    const runs = groupEventsByRun(answer)
    const last = runs.pop()!
    const end = [...runs.flatMap(({ events }) => events), ...joinFragments(last.events)]
    const neighbour = kept.at(-1)
    if (
      neighbour &&
      hasRoom(neighbour.runCount + runs.length + 1, neighbour.eventCount + end.length)
    ) {
      const before = await this.#folder.readChunk(neighbour)
      await this.#writeEnd(kept.slice(0, -1), [...before, ...end], events)
    } else {
      await this.#writeEnd(kept, end, events)
    }
  }

  /**
   * Puts these events behind the kept chunks; `added` are those that are new among them. Answers the
   * last chunk.
   */
  async #writeEnd(kept: ChunkDescriptor[], events: RunEvent[], added: RunEvent[]) {
    const manifest = await this.#require()
    const chunks = await this.#folder.writeChunks(kept, events)
    await this.#writeManifest({
      schemaVersion: 2,
      metadata: {
        ...added.reduce(applyEventToRecord, manifest.metadata),
        attention: conversationAttention(events),
      },
      statistics: {
        ...advanceConversationStatistics(manifest.statistics, added),
        // Joined fragments count once.
        eventCount: chunks.reduce((sum, { eventCount }) => sum + eventCount, 0),
      },
      chunks,
    })
    await this.#folder.removeChunks(manifest.chunks.slice(kept.length))
    return chunks.at(-1)!
  }

  async #writeWhole({ metadata, events }: StoredConversation) {
    const statistics = conversationStatistics(events, metadata.latestRunId)
    // A copy, since what is kept gets frozen.
    const described = { metadata: structuredClone(metadata), statistics }
    this.#keep(await this.#folder.replace(described, events))
  }

  async #writeManifest(manifest: ConversationManifest) {
    await this.#folder.writeManifest(manifest)
    this.#keep(manifest)
  }

  #keep(manifest: ConversationManifest | null) {
    // Lists hand out the manifests themselves: copies of thousands would take longer than the list.
    this.#manifest = deepFreeze(manifest)
    return this.#manifest
  }
}

/** Nothing for what is damaged; without a key it fails, since then nothing can be said of it. */
async function readIfPossible<T>(read: () => Promise<T>) {
  try {
    return await read()
  } catch (error) {
    if (error instanceof ProductError) throw error
    recordStorageFailure(error)
    return undefined
  }
}
