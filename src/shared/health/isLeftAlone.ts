import {
  classifyArtifactRole,
  declaresTask,
  isWorkingPictureNote,
} from '../memory/documentRoles.ts'
import type { MemoryDocument } from '../memory/memoryDocument.ts'

/**
 * Whether maintenance keeps its hands off a document, because others look after it: tasks, the
 * Priorities note, notes about sources, and templates. Only a doubled id is reported for them, since
 * no document that has one can be read.
 */
export function isLeftAlone({ path, frontmatter }: Pick<MemoryDocument, 'path' | 'frontmatter'>) {
  return (
    declaresTask(frontmatter) ||
    isWorkingPictureNote(frontmatter) ||
    ['source', 'template'].includes(classifyArtifactRole(path, frontmatter)) ||
    // Other programs keep them there, under any name.
    /(?:^|[\\/])templates?[\\/]/i.test(path)
  )
}
