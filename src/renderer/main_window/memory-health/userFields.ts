import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'

const ownFields = ['id', 'createdAt', 'updatedAt', 'consolidatedCopies']

/** The fields of a document that mean something to the user, as text. */
export function userFields({ frontmatter }: MemoryDocument) {
  return Object.entries(frontmatter)
    .filter(([name]) => !ownFields.includes(name))
    .map(([name, value]) => [name, typeof value === 'string' ? value : JSON.stringify(value)])
}
