import { randomUUID } from 'node:crypto'
import type { ContentSegment, ExtractedContent, LibraryItem } from '../../shared/records/library.ts'

interface Extraction {
  /** How the text was obtained. */
  method: string
  segments: Omit<ContentSegment, 'segmentId'>[]
  truncated: boolean
}

const longestSegment = 8000
const mostSegments = 100_000

/** The text of one revision of a library item. */
export function makeExtractedContent(
  { itemId, revision }: Pick<LibraryItem, 'itemId' | 'revision'>,
  { method, segments, truncated }: Extraction,
): ExtractedContent {
  return {
    schemaVersion: 1,
    itemId,
    revision,
    method,
    generatedAt: new Date().toISOString(),
    truncated,
    segments: segments
      .flatMap(({ text, locator }) => cutText(text).map((part) => ({ text: part, locator })))
      .slice(0, mostSegments)
      .map((segment) => ({ segmentId: randomUUID(), ...segment })),
  }
}

/** A whole Word document can be one piece. In parts it can be read and cited; they share its place. */
function cutText(text: string) {
  const parts: string[] = []
  let start = 0
  while (text.length - start > longestSegment) {
    const line = text.lastIndexOf('\n', start + longestSegment - 1) + 1
    const end = line > start ? line : start + longestSegment
    parts.push(text.slice(start, end))
    start = end
  }
  return [...parts, text.slice(start)]
}
