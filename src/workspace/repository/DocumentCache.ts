import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import type { IndexedDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { readLarge } from '../../shared/node/storage/readLarge.ts'
import { runSerialByPath } from '../../shared/node/storage/runSerialByPath.ts'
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

/** By path: the stamp that a file had, and the revision that was read just after. */
type Seen = Map<string, [stamp: string, document: Pick<IndexedDocument, 'revision'>]>

const lineFeed = 0x0a

/** In letters. */
const pieceLength = 200_000

/**
 * Spares a start to read what the last one has read. One file has a line for each document of the
 * workspace that was opened last; without it, an opening only takes longer.
 *
 * Nothing stale comes out of it. A document counts only while its file has the stamp that it had before
 * its text was read, and `readStamps` tells why no change escapes that. All of them count only if the same
 * build made them for the same folders and collections, for nothing else decides what is made of a
 * text, and if no byte of the cache has changed. Ids that no text names are given anew unless all
 * documents and the file of ids are as they were.
 * What changes after an opening is read by the next one, so nothing has to be saved in time.
 */
export class DocumentCache {
  #place: CachePlace | undefined
  #seen: Seen = new Map()
  /** Whether the cache holds just that: neither a document nor an id has changed since it was saved. */
  isCurrent = false

  /** Without a place, everything is always read. */
  constructor(place?: CachePlace) {
    this.#place = place
  }

  /** All documents, by the batch: first those that have not changed, in the order of the list. */
  async *readAll(
    memory: MemoryFolder,
    /** Tells which version there is of the file of ids. */
    idsVersion: string,
    read: (file: DocumentFile) => IndexedDocument,
    onUnreadable: (path: string) => void,
  ) {
    const [paths, body] = await Promise.all([
      memory.listDocuments('', onUnreadable),
      this.#load(memory),
    ])
    // Without a cache, nobody waits for stamps: `save` takes them.
    const [stamps, saved]: [Map<string, string | null>, Content] = body
      ? await Promise.all([memory.readStamps(paths), parseBody(body)])
      : [new Map(), { lines: [] }]
    const { lines } = saved
    this.#seen = new Map()
    const unchanged = lines.filter(([stamp, { path }]) => stamp === stamps.get(path))
    const isWhole = unchanged.length === lines.length && lines.length === paths.length
    this.isCurrent = isWhole && saved.idsVersion === idsVersion
    if (this.isCurrent) {
      yield lines.map(([, document]) => document)
      return
    }

    for (const line of unchanged) this.#seen.set(line[1].path, line)
    yield unchanged.map(([, document]) => withOwnId(document))
    const others = paths.filter((path) => !this.#seen.has(path))
    for await (const files of memory.readAll(others, onUnreadable)) {
      yield files.map((file) => {
        const document = read(file)
        const stamp = stamps.get(file.path)
        if (stamp) this.#seen.set(file.path, [stamp, document])
        return document
      })
    }
  }

  /** Keeps those of the documents that are as their files were seen. */
  async save(memory: MemoryFolder, idsVersion: string, documents: IndexedDocument[]) {
    if (!this.#place || this.isCurrent) return
    const seen = this.#seen
    if (!seen.size) await this.#look(memory, documents, seen)
    const { folder } = this.#place
    // Another workspace may just be written.
    await runSerialByPath(this.#file, () => removeUnfinishedWrites(folder))
    await writeFileAtomically(this.#file, this.#write(memory, idsVersion, documents, seen))
    // Another opening may have begun meanwhile, and has yet to be saved.
    if (seen !== this.#seen) return
    this.isCurrent = true
    this.#seen = new Map()
  }

  /** In pieces, since all of it in one would take twice the memory of the documents. */
  async *#write(
    memory: MemoryFolder,
    idsVersion: string,
    documents: IndexedDocument[],
    seen: Seen,
  ) {
    let text = `${this.#headOf(memory)}\n${JSON.stringify(idsVersion)}\n`
    let checksum = 0
    const work = new LongWork()
    for (const document of documents) {
      if (work.isPauseDue) await work.pause()
      const [stamp, read] = seen.get(document.path) ?? []
      if (!stamp || read?.revision !== document.revision) continue
      const line: Line = [stamp, document]
      text += `${JSON.stringify(line)}\n`
      if (text.length < pieceLength) continue
      checksum = crc32(text, checksum)
      yield text
      text = ''
    }
    yield `${text}${crc32(text, checksum)}`
  }

  /** Lets the next opening read everything. */
  async forget() {
    if (this.#place) await rm(this.#file, { force: true })
  }

  /** Reads the texts once more, now that their files have stamps. */
  async #look(memory: MemoryFolder, documents: IndexedDocument[], seen: Seen) {
    const paths = documents.map(({ path }) => path)
    const stamps = await memory.readStamps(paths)
    const work = new LongWork()
    for await (const files of memory.readAll(paths, () => {})) {
      for (const { path, text } of files) {
        if (work.isPauseDue) await work.pause()
        const stamp = stamps.get(path)
        if (stamp) seen.set(path, [stamp, { revision: sha256Hex(text) }])
      }
    }
  }

  /** The lines, if they count. */
  async #load(memory: MemoryFolder) {
    if (!this.#place) return undefined
    const bytes = await readLarge(this.#file).catch(() => Buffer.alloc(0))
    const lines = bytes.subarray(0, bytes.lastIndexOf(lineFeed) + 1)
    const head = Buffer.from(`${this.#headOf(memory)}\n`)
    const isWhole = bytes.toString('latin1', lines.length) === String(crc32(lines))
    return isWhole && lines.indexOf(head) === 0 ? lines.subarray(head.length) : undefined
  }

  get #file() {
    return join(this.#place!.folder, 'documents.jsonl')
  }

  /** The first line. It differs when the others would be made in another way now. The last is a checksum. */
  #headOf({ manifest: { collections, folders } }: MemoryFolder) {
    return JSON.stringify([this.#place!.buildId, collections, folders])
  }
}

/** The document as its text alone makes it. */
function withOwnId(document: IndexedDocument) {
  return document.id === document.frontmatter.id ? document : { ...document, id: '' }
}

interface Content {
  idsVersion?: string
  lines: Line[]
}

async function parseBody(body: Buffer): Promise<Content> {
  const rows = []
  const work = new LongWork()
  for (let start = 0, end = 0; start < body.length; start = end + 1) {
    if (work.isPauseDue) await work.pause()
    end = body.indexOf(lineFeed, start)
    rows.push(JSON.parse(body.toString('utf8', start, end)))
  }
  return { idsVersion: rows.shift(), lines: rows }
}
