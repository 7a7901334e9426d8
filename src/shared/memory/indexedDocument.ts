import { isDecision } from './documentRoles.ts'
import { toMemorySummary } from './documentText.ts'
import type {
  FrontmatterDiagnostic,
  IndexedDocument,
  MemoryDocument,
  MemorySummary,
} from './memoryDocument.ts'

/** What the index keeps of a document and its file's text. */
export function toIndexedDocument(
  document: MemoryDocument,
  text: string,
  problems: FrontmatterDiagnostic[],
): IndexedDocument {
  const indexed: IndexedDocument = {
    ...toMemorySummary(document),
    bodyOffset: text.length - document.markdown.length,
    isDecision: isDecision(document),
    ...(problems.length && { frontmatterProblems: problems }),
  }
  // A part of a text keeps the whole text in memory, a copy doesn't.
  return JSON.parse(JSON.stringify(indexed))
}

/** What lists show of it. */
export function toSummary({
  bodyOffset,
  isDecision,
  frontmatterProblems,
  ...summary
}: IndexedDocument): MemorySummary {
  return summary
}

/** The whole document again. The file's text must have the revision that was indexed. */
export function withText(indexed: IndexedDocument, text: string): MemoryDocument {
  const { preview, projectSummary, ...described } = toSummary(indexed)
  return { ...described, markdown: text.slice(indexed.bodyOffset) }
}
