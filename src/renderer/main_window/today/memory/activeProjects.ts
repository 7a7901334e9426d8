import type { MemorySummary } from '../../../../shared/memory/memoryDocument.ts'

/** A project counts as active until its document says something else. */
export function activeProjects(documents: readonly MemorySummary[]) {
  return documents.filter(
    ({ kind, frontmatter: { status } }) =>
      kind === 'project' && (status === undefined || status === null || status === 'active'),
  )
}
