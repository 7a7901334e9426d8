import type { DescribedDocument } from './memoryDocument.ts'

/** A project counts as active until its document says something else. */
export function activeProjects<Document extends DescribedDocument>(documents: readonly Document[]) {
  return documents.filter(
    ({ kind, frontmatter: { status } }) =>
      kind === 'project' && (status === undefined || status === null || status === 'active'),
  )
}
