import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { largeBuffer } from '../../shared/node/largeBuffer.ts'
import { readLarge } from '../../shared/node/storage/readLarge.ts'
import { runSerialByPath } from '../../shared/node/storage/runSerialByPath.ts'
import { removeUnfinishedWrites } from '../../shared/node/storage/unfinishedWrites.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { KeptWords } from './WordIndex.ts'

interface Place {
  /** A folder of its own in the user data folder. */
  folder: string
  /** Another build may find other words in a text. */
  buildId: string
}

interface Content {
  words: KeptWords
  /** In which revision each document was learned, by its key. */
  revisions: [key: string, revision: string][]
}

/** The digest of all that follows, and where the numbers end and the text begins. */
const headLength = 8

/**
 * Holds the words of the workspace that was opened last while nobody searches. Where it is missing or
 * damaged, they are learned anew.
 */
export class WordsFile {
  #place: Place

  constructor(place: Place) {
    this.#place = place
  }

  async read(): Promise<Content | undefined> {
    try {
      const bytes = await readLarge(this.#file)
      if (bytes.readUInt32LE() !== crc32(bytes.subarray(4))) return undefined
      const text = bytes.toString('utf8', bytes.readUInt32LE(4))
      const { buildId, lengths, words, revisions } = JSON.parse(text)
      if (buildId !== this.#place.buildId) return undefined
      let end = headLength
      const numbers = lengths.map((length: number) => {
        const start = end
        end += 4 * length
        return new Int32Array(bytes.buffer, start, length)
      })
      return { words: { ...words, numbers }, revisions }
    } catch {
      return undefined
    }
  }

  async write({ words: { numbers, ...words }, revisions }: Content) {
    const lengths = numbers.map(({ length }) => length)
    const { buildId } = this.#place
    const text = Buffer.from(JSON.stringify({ buildId, lengths, words, revisions }))
    const textStart = headLength + 4 * lengths.reduce((sum, length) => sum + length, 0)
    const bytes = largeBuffer(textStart + text.length)
    let end = headLength
    for (const { buffer, byteOffset, byteLength } of numbers) {
      bytes.set(new Uint8Array(buffer, byteOffset, byteLength), end)
      end += byteLength
    }
    bytes.set(text, textStart)
    bytes.writeUInt32LE(textStart, 4)
    bytes.writeUInt32LE(crc32(bytes.subarray(4)))
    try {
      const { folder } = this.#place
      // Another workspace may just be written.
      await runSerialByPath(this.#file, () => removeUnfinishedWrites(folder))
      await writeFileAtomically(this.#file, bytes)
    } finally {
      // Else, the memory would only come back with the next thorough garbage collection.
      bytes.buffer.resize(0)
    }
  }

  get #file() {
    return join(this.#place.folder, 'words')
  }
}
