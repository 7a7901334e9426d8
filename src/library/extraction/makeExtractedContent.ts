import { randomUUID } from 'node:crypto'
import type { ContentSegment, ExtractedContent, LibraryItem } from '../../shared/records/library.ts'

interface Extraction {
  /** How the text was obtained. */
  method: string
  segments: Omit<ContentSegment, 'segmentId'>[]
  truncated: boolean
}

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
    segments: segments.map(({ text, locator }) => ({ segmentId: randomUUID(), text, locator })),
  }
}
