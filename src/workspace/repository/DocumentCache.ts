import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { removeUnfinishedWrites } from '../../shared/node/storage/unfinishedWrites.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { DocumentFile, MemoryFolder } from './MemoryFolder.ts'

interface CachePlace {
  /** A folder of its own in the user data folder. */
  folder: string
  /** Another build may make something else of a text. */
  buildId: string
}

type Line = [stamp: string, document: IndexedDocument]

const lineFeed = 0x0a

/**
 * Spares a start to read what the last one has read. One file has a line for each document of the
 * workspace that was opened last; without it, an opening only takes longer.
 *
 * Nothing stale comes out of it. A document counts only while its file has the stamp that it had before
 * it was read, and `readStamps` tells why no change escapes that. All of them count only if the same
 * build made them for the same folders and collections, for nothing else decides what is made of a
 * text, and if no byte of the cache has changed. Ids that no text names are given at each opening.
 * What changes after an opening is read by the next one, so nothing has to be saved in time.
 */
export class DocumentCache {
  #place: CachePlace | undefined
  /** What the last opening has seen of the file at each path. */
  #seen = new Map<string, { stamp: string; revision: string }>()
  /** Whether the cache holds just that. */
  #isCurrent = false

  /** Without a place, everything is always read. */
  constructor(place?: CachePlace) {
    this.#place = place
  }

  /** All documents, by the batch: first those that have not changed, in the order of the list. */
  async *readAll(
    memory: MemoryFolder,
    read: (file: DocumentFile) => IndexedDocument,
    onUnreadable: (path: string) => void,
  ) {
    const paths = await memory.listDocuments('', onUnreadable)
    const [stamps, lines] = await Promise.all([
      this.#place ? memory.readStamps(paths) : new Map<string, string>(),
      this.#load(memory),
    ])
    this.#seen.clear()
    const see = (document: IndexedDocument) => {
      const { path, revision } = document
      const stamp = stamps.get(path)
      if (stamp) this.#seen.set(path, { stamp, revision })
      return document
    }
    const unchanged = lines.filter(([stamp, { path }]) => stamp === stamps.get(path))
    yield unchanged.map(([, document]) => see(document))
    const others = paths.filter((path) => !this.#seen.has(path))
    this.#isCurrent = !others.length && unchanged.length === lines.length
    for await (const files of memory.readAll(others, onUnreadable))
      yield files.map((file) => see(read(file)))
  }

  /** Keeps those of the documents that are still as the last opening has seen them. */
  async save(memory: MemoryFolder, documents: IndexedDocument[]) {
    if (!this.#place || this.#isCurrent) return
    const lines: Buffer[] = []
    const work = new LongWork()
    for (const document of documents) {
      if (work.isPauseDue) await work.pause()
      const seen = this.#seen.get(document.path)
      if (seen?.revision !== document.revision) continue
      const id = document.id === document.frontmatter.id ? document.id : ''
      const line: Line = [seen.stamp, { ...document, id }]
      lines.push(Buffer.from(`\n${JSON.stringify(line)}`))
    }
    const body = Buffer.concat(lines)
    await removeUnfinishedWrites(this.#place.folder)
    await writeFileAtomically(this.#file, Buffer.concat([this.#headOf(memory, body), body]))
    this.#isCurrent = true
    this.#seen.clear()
  }

  /** Lets the next opening read everything. */
  async forget() {
    if (this.#place) await rm(this.#file, { force: true })
  }

  async #load(memory: MemoryFolder) {
    const lines: Line[] = []
    if (!this.#place) return lines
    const bytes = await readFile(this.#file).catch(() => Buffer.alloc(0))
    const body = bytes.subarray(bytes.indexOf(lineFeed))
    const head = bytes.subarray(0, -body.length)
    if (!head.equals(this.#headOf(memory, body))) return lines
    const work = new LongWork()
    for (let start = 1, end = 0; start < body.length; start = end + 1) {
      if (work.isPauseDue) await work.pause()
      end = body.indexOf(lineFeed, start)
      if (end < 0) end = body.length
      lines.push(JSON.parse(body.toString('utf8', start, end)))
    }
    return lines
  }

  get #file() {
    return join(this.#place!.folder, 'documents.jsonl')
  }

  /** The first line. It differs when the others are damaged, or would be made in another way now. */
  #headOf({ manifest: { collections, folders } }: MemoryFolder, body: Buffer) {
    return Buffer.from(JSON.stringify([this.#place!.buildId, collections, folders, crc32(body)]))
  }
}
