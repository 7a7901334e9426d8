import { createLinkResolver, normalizeLinkTarget } from '../../../../shared/memory/LinkResolver.ts'
import type { MemoryDocument, MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

/** The document that a link leads to; of several with the same name, the first of the list. */
export function findLinkedDocument(
  documents: MemorySummary[],
  target: string,
  linkingDocument: MemoryDocument,
) {
  const wanted = normalizeLinkTarget(target)
  return (
    createLinkResolver(documents).resolve(target, linkingDocument) ??
    documents.find(({ title }) => normalizeLinkTarget(title) === wanted) ??
    documents.find(({ path }) => `/${normalizeLinkTarget(path)}`.endsWith(`/${wanted}`))
  )
}
