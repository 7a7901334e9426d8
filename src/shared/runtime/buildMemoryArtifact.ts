/*
 * Turns the input and result of a memory tool call into a card, or null when the call was in the
 * background, used another tool or does not fit the schemas. A shown memory already is a card and
 * is just validated; for a write, the card is put together from the request and the mutation.
 */
import { asMap } from '../asMap.ts'
import {
  type MemoryArtifactReference,
  memoryArtifactReferenceSchema,
  memoryMutationSchema,
} from '../memory/memoryDocument.ts'
import { memoryToolArguments } from '../records/memoryTools.ts'

/** The card by which the user sees a memory that a tool showed or wrote; null when none is due. */
export function buildMemoryArtifact(
  toolName: string,
  input: unknown,
  result: unknown,
): MemoryArtifactReference | null {
  if (asMap(input)?.presentation === 'background') return null
  if (toolName === 'memory_show') {
    const shown = memoryArtifactReferenceSchema.safeParse(result).data
    return shown?.operation === 'shown' ? shown : null
  }
  if (toolName !== 'memory_create' && toolName !== 'memory_patch' && toolName !== 'memory_append') {
    return null
  }

  const request = memoryToolArguments[toolName].safeParse(input).data
  const mutation = memoryMutationSchema.safeParse(result).data
  // An empty list gives undefined here, and so no card below.
  const relativePath = mutation?.affectedPaths.at(-1)?.replaceAll('\\', '/')
  if (!request || !mutation?.afterRevision || !relativePath) return null

  // Without a slash, lastIndexOf gives -1 and the slice starts at 0, keeping the whole path.
  const displayName = relativePath.slice(relativePath.lastIndexOf('/') + 1)
  // Checked once more, so that a path the schema refuses, such as '../outside.md', gives null.
  const card = memoryArtifactReferenceSchema.safeParse({
    artifactKind: 'memory',
    documentId: mutation.documentId,
    revision: mutation.afterRevision,
    title: 'title' in request ? request.title : displayName.replace(/\.md$/i, ''),
    displayName,
    relativePath,
    operation: toolName === 'memory_create' ? 'created' : 'updated',
  })
  return card.data ?? null
}
