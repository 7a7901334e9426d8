import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { LongWork } from '../../shared/node/LongWork.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { ExtractedContent } from '../../shared/records/library.ts'
import { contentSegmentSchema, extractedContentSchema } from '../../shared/records/library.ts'

const headSchema = extractedContentSchema.extend({ segments: z.array(z.unknown()).max(100_000) })

/** What documents say, in a file for each revision. The text of a large workbook takes a while. */
export class ExtractedContents {
  #folder: string
  /** A long text is read page by page. */
  #latest: { path: string; content: ExtractedContent } | undefined

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Answers where it lies in the folder. */
  async write(value: ExtractedContent) {
    const { segments, ...head } = await checkContent(value)
    const path = pathOf(head.itemId, head.revision)
    const work = new LongWork()
    const parts: string[] = []
    for (const segment of segments) {
      if (work.isPauseDue) await work.pause()
      parts.push(`    ${JSON.stringify(segment, null, 2).replaceAll('\n', '\n    ')}`)
    }
    const list = parts.length ? `[\n${parts.join(',\n')}\n  ]` : '[]'
    const start = JSON.stringify(head, null, 2).slice(0, -2)
    this.#latest = undefined
    await writeFileAtomically(join(this.#folder, path), `${start},\n  "segments": ${list}\n}\n`)
    return path
  }

  /** Null when this revision was never read, or what it says can't be read any more. */
  async find(itemId: string, revision: string) {
    return this.read(pathOf(itemId, revision)).catch(() => null)
  }

  async read(path: string) {
    if (this.#latest?.path === path) return this.#latest.content
    const text = await readFile(join(this.#folder, path), 'utf8')
    const content = await checkContent(JSON.parse(text))
    this.#latest = { path, content }
    return content
  }
}

function pathOf(itemId: string, revision: string) {
  return `content/${itemId}/${revision}.json`
}

/** The same as parsing the record, in small steps. */
async function checkContent(value: unknown): Promise<ExtractedContent> {
  const { segments, ...head } = headSchema.parse(value)
  const work = new LongWork()
  const checked = []
  for (const segment of segments) {
    if (work.isPauseDue) await work.pause()
    checked.push(contentSegmentSchema.parse(segment))
  }
  return { ...head, segments: checked }
}
