import { randomUUID } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { conversationStatisticsSchema } from '../../shared/conversations/conversationStatistics.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { retryStorageStep } from '../../shared/node/storage/retryStorageStep.ts'
import { conversationRecordSchema } from '../../shared/records/conversations.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { countSchema } from '../../shared/records/scalars.ts'
import { cutIntoChunks, maximumChunkEvents, maximumChunkRuns } from './cutIntoChunks.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'

const chunkDescriptorSchema = z.object({
  chunkId: z.uuid(),
  startRun: countSchema,
  runCount: z.int().min(1).max(maximumChunkRuns),
  eventCount: z.int().min(1).max(maximumChunkEvents),
})
export type ChunkDescriptor = z.infer<typeof chunkDescriptorSchema>

const manifestSchema = z.object({
  schemaVersion: z.literal(2),
  metadata: conversationRecordSchema,
  statistics: conversationStatisticsSchema,
  /** In the order of the conversation. A run never spans two of them. */
  chunks: z.array(chunkDescriptorSchema).max(1000),
})
export type ConversationManifest = z.infer<typeof manifestSchema>

/**
 * The files of one conversation: a manifest that names the chunks, and the chunks with the events.
 * A chunk is never changed: another takes its place in the manifest, and only then it goes. So a
 * crash leaves the conversation as it was before the change or after it.
 */
export class ConversationFolder {
  #path: string
  #files: EncryptedFiles

  constructor(path: string, files: EncryptedFiles) {
    this.#path = path
    this.#files = files
  }

  /** Nothing while there is no conversation. */
  async readManifest(found?: Buffer) {
    const record = await this.#files.read(manifestFile(this.#path), found)
    return record === undefined ? undefined : manifestSchema.parse(record)
  }

  async writeManifest(manifest: ConversationManifest, path = this.#path) {
    manifestSchema.parse(manifest)
    await this.#files.write(manifestFile(path), manifest)
  }

  /**
   * The seal of the encryption vouches that these are the events as they were written. They are not
   * checked again, so that one which a later version no longer knows spoils no conversation.
   */
  async readChunk({ chunkId }: ChunkDescriptor) {
    const events = await this.#files.read(chunkFile(this.#path, chunkId))
    if (!events) throw new Error(`The chunk ${chunkId} of a conversation is missing.`)
    return events as RunEvent[]
  }

  /** Writes events that follow the given chunks, and answers the descriptors of all. */
  async writeChunks(before: ChunkDescriptor[], events: RunEvent[], path = this.#path) {
    const chunks = [...before]
    for (const { events: part, runCount } of cutIntoChunks(events)) {
      const last = chunks.at(-1)
      const startRun = last ? last.startRun + last.runCount : 0
      const chunk = { chunkId: randomUUID(), startRun, runCount, eventCount: part.length }
      await this.#files.write(chunkFile(path, chunk.chunkId), part)
      chunks.push(chunk)
    }
    return chunks
  }

  async removeChunks(chunks: ChunkDescriptor[]) {
    for (const { chunkId } of chunks) await rm(chunkFile(this.#path, chunkId), { force: true })
  }

  /** Writes a whole conversation beside its place and then puts it there, also in that of another. */
  async replace(
    { metadata, statistics }: Pick<ConversationManifest, 'metadata' | 'statistics'>,
    events: RunEvent[],
  ) {
    const staging = `${this.#path}.replace-${randomUUID()}`
    const backup = `${this.#path}.backup-${randomUUID()}`
    try {
      await mkdir(staging, { recursive: true })
      const chunks = await this.writeChunks([], events, staging)
      const manifest: ConversationManifest = { schemaVersion: 2, metadata, statistics, chunks }
      await this.writeManifest(manifest, staging)
      await retryStorageStep(() => ifPresent(rename(this.#path, backup)))
      try {
        await retryStorageStep(() => rename(staging, this.#path))
      } catch (failure) {
        await rename(backup, this.#path).catch(() => {})
        throw failure
      }
      await rm(backup, { recursive: true, force: true })
      return manifest
    } finally {
      await rm(staging, { recursive: true, force: true })
    }
  }

  /** Makes room where a conversation lies that can't be read, but perhaps mended some day. */
  async putAside() {
    await ifPresent(rename(this.#path, `${this.#path}.unreadable-${randomUUID()}`))
  }

  async remove() {
    await rm(this.#path, { recursive: true, force: true })
  }
}

export function manifestFile(folder: string) {
  return join(folder, 'manifest.enc')
}

function chunkFile(folder: string, chunkId: string) {
  return join(folder, 'chunks', `${chunkId}.enc`)
}
