/*
 * Gives one scope to a finding that may be about several documents. A single generated or summary
 * document makes the whole finding generated.
 */
import { classifyArtifactRole, memoryLifecycle } from '../memory/documentRoles.ts'
import type { MemoryDocument } from '../memory/memoryDocument.ts'
import type { HealthFindingScope } from '../records/memoryHealth.ts'

/** The scope of a finding about these documents. */
export function scopeOfDocuments(
  documents: Pick<MemoryDocument, 'path' | 'frontmatter'>[],
): HealthFindingScope {
  const isGenerated = documents.some(
    (document) =>
      memoryLifecycle(document) === 'generated' ||
      classifyArtifactRole(document.path, document.frontmatter) === 'summary',
  )
  if (isGenerated) return 'generated'
  // One document that is not archived keeps the finding active. An empty list gives `archived`,
  // since `every` holds for it.
  return documents.every((document) => memoryLifecycle(document) === 'archived')
    ? 'archived'
    : 'active'
}
