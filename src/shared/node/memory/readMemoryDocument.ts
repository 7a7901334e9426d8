import {
  type MemoryFolders,
  memoryKindForPath,
  textList,
} from '../../memory/classifyMemoryDocument.ts'
import { documentTitle } from '../../memory/documentText.ts'
import type { MemoryCollection, MemoryDocument } from '../../memory/memoryDocument.ts'
import { offsetDateTimeSchema, recordIdSchema } from '../../records/scalars.ts'
import { type ParsedFrontmatter, parseFrontmatter } from './parseFrontmatter.ts'

/** Makes the document of a memory file's text, and gives what its parse found besides. */
export function readMemoryDocument(
  path: string,
  text: string,
  { collections, folders }: { collections: MemoryCollection[]; folders: MemoryFolders },
  /** Supplies the id of a document; receives the one that the document names, when it is usable. */
  identify: (ownId: string | undefined, revision: string) => string,
): { document: MemoryDocument; parsed: ParsedFrontmatter } {
  const parsed = parseFrontmatter(text)
  const { frontmatter, body, revision } = parsed
  const createdAt = offsetDateTimeSchema.safeParse(frontmatter.createdAt).data
  const updatedAt = offsetDateTimeSchema.safeParse(frontmatter.updatedAt).data
  const related = [frontmatter.relationships, frontmatter.people, frontmatter.projects]
  const document: MemoryDocument = {
    schemaVersion: 1,
    id: identify(recordIdSchema.safeParse(frontmatter.id).data, revision),
    kind: memoryKindForPath(path, frontmatter, collections, folders),
    title: documentTitle(path, frontmatter, body),
    path,
    revision,
    frontmatter,
    markdown: body,
    links: [...new Set([...parsed.links, ...related.flatMap(textList)])],
    // Anybody may write anything there: a wrong time must not make the list of memories invalid.
    ...(createdAt && { createdAt }),
    ...(updatedAt && { updatedAt }),
  }
  return { document, parsed }
}
