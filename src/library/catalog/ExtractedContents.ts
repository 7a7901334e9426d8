import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { chunksOf } from '../../shared/chunksOf.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type ContentSegment,
  contentSegmentSchema,
  type ExtractedContent,
  extractedContentSchema,
} from '../../shared/records/library.ts'

const headSchema = extractedContentSchema.extend({ segments: z.array(z.unknown()).max(100_000) })

const batchSchema = z.array(contentSegmentSchema)
const batchSize = 200

/** What documents say, in a file for each revision. The text of a large workbook takes a while. */
export class ExtractedContents {
  #folder: string
  /** A long text is read page by page. */
  #latest: { path: string; content: ExtractedContent } | undefined

  constructor(folder: string) {
    this.#folder = folder
  }

  async write(value: ExtractedContent) {
    const { segments, ...head } = await checkContent(value)
    const work = new LongWork()
    // The beginning without its closing bracket, and then each batch without those of its lists.
    const parts = [Buffer.from(`${JSON.stringify(head, null, 2).slice(0, -2)},\n  "segments": [`)]
    for (let start = 0; start < segments.length; start += batchSize) {
      if (work.isPauseDue) await work.pause()
      // In two lists, it is indented as far as in the whole record.
      const batch = JSON.stringify([segments.slice(start, start + batchSize)], null, 2)
      parts.push(Buffer.from((start ? ',' : '') + batch.slice(5, -6)))
    }
    parts.push(Buffer.from(segments.length ? '\n  ]\n}\n' : ']\n}\n'))
    this.#latest = undefined
    const path = contentPathOf(head.itemId, head.revision)
    await writeFileAtomically(join(this.#folder, path), Buffer.concat(parts))
  }

  /** Null when this revision was never read, or what it says can't be read any more. */
  async find(itemId: string, revision: string) {
    return this.read(contentPathOf(itemId, revision)).catch(() => null)
  }

  async read(path: string) {
    if (this.#latest?.path === path) return this.#latest.content
    const text = await readFile(join(this.#folder, path), 'utf8')
    const content = await checkContent(JSON.parse(text))
    this.#latest = { path, content }
    return content
  }
}

/** Where the text of a revision lies, in the folder of the library's own files. */
export function contentPathOf(itemId: string, revision: string) {
  return `content/${itemId}/${revision}.json`
}

/** The same as parsing the record, in small steps. */
async function checkContent(value: unknown): Promise<ExtractedContent> {
  const { segments, ...head } = headSchema.parse(value)
  const work = new LongWork()
  for (const batch of chunksOf(segments, batchSize)) {
    if (work.isPauseDue) await work.pause()
    batchSchema.parse(batch)
  }
  return { ...head, segments: segments as ContentSegment[] }
}
