import { isDecision } from './documentRoles.ts'
import { toMemorySummary } from './documentText.ts'
import type { FrontmatterDiagnostic, IndexedDocument, MemoryDocument } from './memoryDocument.ts'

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

/** The whole document again. The file's text must have the revision that was indexed. */
export function withText(indexed: IndexedDocument, text: string): MemoryDocument {
  const { preview, projectSummary, bodyOffset, isDecision, frontmatterProblems, ...described } =
    indexed
  return { ...described, markdown: text.slice(bodyOffset) }
}
