import { readFile, stat } from 'node:fs/promises'
import * as z from 'zod'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import {
  type MemoryIdentityRecord,
  memoryIdentityRecordSchema,
} from '../../shared/records/memoryRepository.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { writeTextFile } from './writeTextFile.ts'

const identityFileSchema = z.object({ records: z.array(z.unknown()) })

/**
 * What the index publishes beside the documents: the ids of all documents, by which other processes
 * also notice each other's changes, and a list of revisions for the health check. Both hold every
 * document and are written with every change, so each document's part of them is made only once.
 */
export class IndexFiles {
  #deviceKey: string
  /** The identity file as this process last read or wrote it. */
  #identities = ''
  #identitiesStamp = ''
  #parts = new WeakMap<MemoryDocument, { identity: string; revision: string }>()

  constructor(deviceKey: string) {
    this.#deviceKey = deviceKey
  }

  /** The ids that were given before, as far as the file can be read. */
  async readIdentities(folder: MemoryFolder) {
    this.#identities = ''
    this.#identitiesStamp = await readStamp(identityFile(folder))
    const text = await readFile(identityFile(folder), 'utf8').catch(() => '')
    const records = parseIdentities(text)
    if (records) this.#identities = text
    return records ?? []
  }

  /** The same, but only when another process has replaced the file since. */
  async readForeignIdentities(folder: MemoryFolder) {
    const stamp = await readStamp(identityFile(folder))
    return stamp === this.#identitiesStamp ? undefined : this.readIdentities(folder)
  }

  async write(folder: MemoryFolder, documents: Iterable<MemoryDocument>) {
    const identities: string[] = []
    const revisions: string[] = []
    for (const document of documents) {
      const part = this.#parts.get(document) ?? this.#makePart(document)
      identities.push(part.identity)
      revisions.push(part.revision)
    }
    const { workspaceId } = folder.manifest
    const snapshot = [
      `{\n  "schemaVersion": 1,\n  "workspaceId": ${JSON.stringify(workspaceId)},`,
      `\n  "generatedAt": "${new Date().toISOString()}",`,
      `\n  "sourceHashes": ${block('{', revisions, '}')}\n}`,
    ].join('')
    const snapshotFile = folder.productPath('indexes', `memory-${this.#deviceKey}.json`)
    await Promise.all([
      writeTextFile(snapshotFile, snapshot, { isDurable: false }),
      this.#writeIdentities(
        folder,
        `{\n  "schemaVersion": 1,\n  "records": ${block('[', identities, ']')}\n}`,
      ),
    ])
  }

  async #writeIdentities(folder: MemoryFolder, text: string) {
    if (text === this.#identities && this.#identitiesStamp) return
    await writeTextFile(identityFile(folder), text)
    this.#identities = text
    this.#identitiesStamp = await readStamp(identityFile(folder))
  }

  #makePart(document: MemoryDocument) {
    const { id, path, revision } = document
    const identity = JSON.stringify({ id, path, revision }, null, 2).replaceAll('\n', '\n    ')
    const part = {
      identity: `\n    ${identity}`,
      revision: `\n    ${JSON.stringify(path)}: "${revision}"`,
    }
    this.#parts.set(document, part)
    return part
  }
}

function identityFile(folder: MemoryFolder) {
  return folder.productPath('identities.json')
}

function block(opening: string, parts: string[], closing: string) {
  return parts.length ? `${opening}${parts.join(',')}\n  ${closing}` : opening + closing
}

/** Differs whenever the file was replaced; empty when there is none. */
async function readStamp(file: string) {
  const status = await stat(file, { bigint: true }).catch(() => undefined)
  return status ? `${status.ino} ${status.size} ${status.mtimeNs} ${status.ctimeNs}` : ''
}

function parseIdentities(text: string): MemoryIdentityRecord[] | undefined {
  try {
    const { records } = identityFileSchema.parse(JSON.parse(text))
    return records.flatMap((record) => memoryIdentityRecordSchema.safeParse(record).data ?? [])
  } catch {
    return undefined
  }
}
